/*
 * Builds tokens, stores them in a stream and shows them as XML. construct and readAndConstruct
 * fill in a new token's fields before they hand it out, and nothing here changes it afterwards.
 * write and readAndConstruct have to agree on the order of the fields, and the version number at
 * the front tells the reader which of the last fields are there.
 */
#include "recognition/ResultToken.h"

#include "base/StringBuffer.h"

namespace QEL {

Ref<ResultToken> ResultToken::construct(long long startTime, long long endTime, float confidence,
                                        const String& internal, const String& spoken,
                                        const String& written, bool isGrammarToken,
                                        int nextTokenCase, int spacingFlags, bool autoPunct,
                                        Properties* properties) {
    const Ref<ResultToken> token(new ResultToken);
    token->startTime_ = startTime;
    token->endTime_ = endTime;
    token->confidence_ = confidence;
    token->internal_ = internal;
    token->spoken_ = spoken;
    token->written_ = written;
    token->isGrammarToken_ = isGrammarToken;
    token->nextTokenCase_ = nextTokenCase;
    token->spacingFlags_ = spacingFlags;
    token->autoPunct_ = autoPunct;
    token->properties_ = properties;
    return token;
}

// Passes on all other fields, so a new field needs a place here too. The copy shares its
// Properties object with the original.
Ref<ResultToken> ResultToken::withWrittenForm(const String& text) const {
    return construct(startTime_, endTime_, confidence_, internal_, spoken_, text, isGrammarToken_,
                     nextTokenCase_, spacingFlags_, autoPunct_, properties_.get());
}

// version, forms, how it is shown, times, confidence, kinds, properties when there are any
void ResultToken::write(ObjectOutputStream* out) const {
    // Version 4 is written only for tokens with properties. Without them the data ends after
    // autoPunct_, which is version 3.
    out->write(properties_ ? 4 : 3);
    out->write(internal_);
    out->write(spoken_);
    out->write(written_);
    out->write(nextTokenCase_);
    out->write(spacingFlags_);
    out->write(startTime_);
    out->write(endTime_);
    out->write(confidence_);
    out->write(isGrammarToken_);
    out->write(autoPunct_);
    if (properties_) out->writeReference(properties_);
}

Ref<ResultToken> ResultToken::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version < 2 || version > 4) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<ResultToken> token(new ResultToken);
    token->internal_ = in->readString();
    token->spoken_ = in->readString();
    token->written_ = in->readString();
    token->nextTokenCase_ = in->readInt();
    token->spacingFlags_ = in->readInt();
    token->startTime_ = in->readLong();
    token->endTime_ = in->readLong();
    ModelScore confidence;
    readItem(in, confidence);
    token->confidence_ = confidence.toFloat();
    token->isGrammarToken_ = in->readBoolean();
    // A version 2 token ends before this flag, so autoPunct_ keeps its default of false. In the
    // same way, properties_ stays null below version 4.
    if (version >= 3) token->autoPunct_ = in->readBoolean();
    if (version >= 4) read(in, token->properties_);
    return token;
}

String ResultToken::toXmlString() const {
    StringBuffer text;
    text->append_("<ResultToken startTime=\"%lld\" endTime=\"%lld\"", startTime_, endTime_);
    const auto append = [&](const char* name, const String& form) {
        // A form that is null gets no attribute at all. The result of utf8 is used within the
        // expression that makes it, while the temporaries behind it are still alive.
        if (!form.isNull()) text->append_(" %s=\"%s\"", name, form.toXml().utf8());
    };
    append("internal", internal_);
    append("written", written_);
    append("spoken", spoken_);
    text->append_(" isGrammarToken=\"%c\" conf=\"%f\" />", isGrammarToken_ ? 'T' : 'F',
                  static_cast<double>(confidence_));
    return text;
}

}  // namespace QEL
