#include "recognition/ResultToken.h"

#include "base/StringBuffer.h"

namespace QEL {

Ref<ResultToken> ResultToken::construct(long long startTime, long long endTime, float confidence,
                                        const String& internal, const String& spoken,
                                        const String& written, bool isGrammarToken,
                                        int nextTokenCase, int spacingFlags, bool autoPunct,
                                        Properties* properties) {
    const Ref<ResultToken> token(new ResultToken);
    token->startTime = startTime;
    token->endTime = endTime;
    token->confidence = confidence;
    token->internal = internal;
    token->spoken = spoken;
    token->written = written;
    token->isGrammarToken_ = isGrammarToken;
    token->nextTokenCase = nextTokenCase;
    token->spacingFlags = spacingFlags;
    token->autoPunct = autoPunct;
    token->properties = properties;
    return token;
}

Ref<ResultToken> ResultToken::withWrittenForm(const String& text) const {
    return construct(startTime, endTime, confidence, internal, spoken, text, isGrammarToken_,
                     nextTokenCase, spacingFlags, autoPunct, properties.get());
}

// version, forms, how it is shown, times, confidence, kinds, properties when there are any
void ResultToken::write(ObjectOutputStream* out) const {
    out->write(properties ? 4 : 3);
    out->write(internal);
    out->write(spoken);
    out->write(written);
    out->write(nextTokenCase);
    out->write(spacingFlags);
    out->write(startTime);
    out->write(endTime);
    out->write(confidence);
    out->write(isGrammarToken_);
    out->write(autoPunct);
    if (properties) out->writeReference(properties);
}

Ref<ResultToken> ResultToken::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version < 2 || version > 4) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<ResultToken> token(new ResultToken);
    token->internal = in->readString();
    token->spoken = in->readString();
    token->written = in->readString();
    token->nextTokenCase = in->readInt();
    token->spacingFlags = in->readInt();
    token->startTime = in->readLong();
    token->endTime = in->readLong();
    ModelScore confidence;
    readItem(in, confidence);
    token->confidence = confidence.toFloat();
    token->isGrammarToken_ = in->readBoolean();
    if (version >= 3) token->autoPunct = in->readBoolean();
    if (version >= 4) read(in, token->properties);
    return token;
}

String ResultToken::toXmlString() const {
    StringBuffer text;
    text->append_("<ResultToken startTime=\"%lld\" endTime=\"%lld\"", startTime, endTime);
    const auto append = [&](const char* name, const String& form) {
        if (!form.isNull()) text->append_(" %s=\"%s\"", name, form.toXml().utf8());
    };
    append("internal", internal);
    append("written", written);
    append("spoken", spoken);
    text->append_(" isGrammarToken=\"%c\" conf=\"%f\" />", isGrammarToken_ ? 'T' : 'F',
                  static_cast<double>(confidence));
    return text;
}

}  // namespace QEL
