/*
 * Checks how a filter set to English turns spoken tokens into written text. Each case gives the
 * settings, the tokens with bars between them, and the expected result. With "pre" in the
 * settings, the result is still a list of tokens: blanks separate the alternatives of a token, and
 * %20 is a blank inside one. Without it, the result is plain text made from the first
 * alternatives, in which ___ and __ have become three and two blanks.
 */
#include "filter/Translation.h"

// The order of the alternatives matters, because plain text shows the first one. A lone digit word
// keeps the word in front ("Six 6"), while numbers from ten up and digits in a row put the figures
// in front ("12 twelve", "1 One|2 two|3 three"). Beside a word that only begins like a number, as
// in "twenty|fourth", the word stays in front as well.
TEST(English, writesNumbers) {
    // Small parts are added up before a larger unit multiplies them: two hundred fifty thousand is
    // (200 + 50) * 1000. A part that doesn't fit starts a new number, so "two hundred five
    // hundred" gives 200 and 500. "and" joins after a hundred, but not in "twenty and five".
    // Behind a point, single digits are strung together, so "zero five" keeps its zero as 05, and
    // "ten" starts a number of its own. Fillers inside a number vanish.
    expectTranslations({
        {L"pre;Language=en", L"six", L"Six 6|."},
        {L"pre;Language=en", L"i|have|twelve", L"I|have|12 twelve|."},
        {L"pre;Language=en", L"twenty|one|dogs", L"21 Twenty%20one|dogs|."},
        {L"pre;Language=en", L"twenty_one|dogs", L"21 Twenty_one|dogs|."},
        {L"pre;Language=en", L"twenty-one|dogs", L"21 Twenty-one|dogs|."},
        {L"pre;Language=en", L"a|one-way|fifty-fifty", L"A|one-way|fifty-fifty|."},
        {L"pre;Language=en", L"one|two|three", L"1 One|2 two|3 three|."},
        {L"pre;Language=en", L"a|hundred|dogs", L"100 A%20hundred|dogs|."},
        {L"pre;Language=en", L"a|thousand", L"A|thousand|."},
        {L"pre;Language=en", L"a|twenty|minute|break", L"A|20 twenty|minute|break|."},
        {L"pre;Language=en", L"sixteen", L"16 Sixteen|."},
        {L"pre;Language=en", L"ninety", L"90 Ninety|."},
        {L"pre;Language=en", L"forty|two|fourty|two", L"42 Forty%20two|42 fourty%20two|."},
        // Numbers that consist of several words
        {L"pre;Language=en", L"two|hundred|thousand", L"200000 Two%20hundred%20thousand|."},
        {L"pre;Language=en", L"two|hundred|fifty|thousand",
         L"250000 Two%20hundred%20fifty%20thousand|."},
        {L"pre;Language=en", L"one|thousand|two|hundred|thirty|four",
         L"1234 One%20thousand%20two%20hundred%20thirty%20four|."},
        {L"pre;Language=en", L"two|million|three|hundred",
         L"2000300 Two%20million%20three%20hundred|."},
        {L"pre;Language=en", L"three|billion", L"3000000000 Three%20billion|."},
        {L"pre;Language=en", L"nineteen|hundred|eighty|four",
         L"1984 Nineteen%20hundred%20eighty%20four|."},
        {L"pre;Language=en", L"two|hundred|and|five", L"205 Two%20hundred%20and%20five|."},
        {L";Language=en", L"two|hundred|and|dogs|or|twenty|and|five",
         L"200 and dogs or 20 and five."},
        // Several numbers in a row
        {L";Language=en", L"two|hundred|five|hundred", L"200 500."},
        {L";Language=en", L"three|hundred|and|two|hundred", L"300 and 200."},
        {L";Language=en", L"one|thousand|two|thousand|and|three|million",
         L"1000 2000 and 3000000."},
        {L"pre;Language=en", L"thousand|million", L"Thousand|million|."},
        {L"pre;Language=en", L"two|thousand|million", L"2000 Two%20thousand|million|."},
        // A word that only begins like a number stays as it is, and so do the numbers beside it.
        {L"pre;Language=en", L"june|twenty|fourth", L"June|twenty 20|fourth|."},
        {L";Language=en", L"the|hundred|and|twenty|first|of|two|hundred|first|aid|kits",
         L"The hundred and twenty first of 200 first aid kits."},
        {L"pre;Language=en", L"twenty|ones", L"20 Twenty|ones|."},
        {L"pre;Language=en", L"sevens|six", L"Sevens|six 6|."},
        // Decimals keep all their digits.
        {L"pre;Language=en", L"three|point|five", L"3 Three|. point|5 five|."},
        {L"pre;Language=en", L"three|point|zero|five", L"3 Three|. point|05 zero%20five|."},
        {L"pre;Language=en", L"zero|point|one|two|three|four|five|six|seven|eight|nine|one|ten",
         L"0 Zero|. point|1234567891 "
         L"one%20two%20three%20four%20five%20six%20seven%20eight%20nine%20one|10 ten|."},
        {L"pre;Language=en", L"three|point|x", L"Three 3|point|x|."},
        {L"pre;Language=en", L"point|five", L"Point|five 5|."},
        // Other tokens between numbers and behind them
        {L"pre;Language=en", L"one|%uh%|two", L"1 One|2 two|."},
        {L"pre;Language=en", L"two|%uh%|hundred", L"200 Two%20hundred|."},
        {L";Language=en", L"seven|point|<->|five|three", L"7.53."},
        {L";Language=en", L"paid|a|<->|hundred|dollars", L"Paid 100 dollars."},
        {L"pre;Language=en", L"six||dogs|twenty", L"Six 6|.|___|Dogs|20 twenty|."},
        {L"pre;Language=en;IndependentTokenList=hundred", L"two|hundred", L"Two 2|hundred|."},
        {L"pre;Language=en;NumberTranslationEnabled=0", L"six", L"Six|."},
        {L";Language=en", L"one|two|three", L"123."},
    });
}

// An empty token is a break: it ends the sentence with a mark and ___, and the next word gets a
// capital. Several breaks in a row, even with fillers between them, count once, whereas each
// %new-paragraph% counts. The final mark is a question mark if the sentence begins with a word
// such as "what", "who's" or "are", but not with "whatever". Input of nothing but fillers gives no
// mark at all.
TEST(English, writesSentences) {
    // In " nine", the blank in front makes the first alternative empty, so the token is a break
    // that may also have been a word. The word is kept as an alternative of the full stop, and
    // plain text drops it. A full stop that belongs to "etc." also ends the sentence, so no second
    // one follows. At the end of plain text, the blanks of a line break stay, but those of a full
    // stop don't.
    expectTranslations({
        {L"pre;Language=en", L"what|time|is|it", L"What|time|is|it|?"},
        {L"pre;Language=en", L"what|is|it.", L"What|is|it.|?"},
        {L"pre;Language=en", L"it.", L"It."},
        {L"pre;Language=en", L"hello|%period%|how|are|you", L"Hello|.|___|How|are|you|?"},
        {L";Language=en", L"hello|%period%|how|are|you", L"Hello.   How are you?"},
        {L"pre;Language=en", L"hello|%next-line%|world", L"Hello|__|world|."},
        {L"pre;Language=en", L"hello|%new-paragraph%|world", L"Hello|.|___|World|."},
        {L"pre;Language=en", L"%new-paragraph%|%new-paragraph%|a", L"___|___|A|."},
        {L";Language=en", L"a|%period%|%new-paragraph%|%new-paragraph%|b", L"A.      B."},
        {L"pre;Language=en", L"when|%colon%|now", L"When|：|now|?"},
        {L"pre;Language=en", L"%period%", L"."},
        {L"pre;Language=en", L"whatever|who's|there who", L"Whatever|who's|there who|."},
        {L"pre;Language=en", L"who's|there", L"Who's|there|?"},
        {L"pre;Language=en", L"it is|was|fine", L"It Is|was|fine|."},
        {L"pre;Language=en", L"a||b", L"A|.|___|B|."},
        {L"pre;Language=en", L"good|||morning", L"Good|.|___|Morning|."},
        {L";Language=en", L"%uh%|where|are|you", L"Where are you?"},
        {L";Language=en", L"yes|%period%|%uh%|are|you|%uh%", L"Yes.   Are you?"},
        {L";Language=en", L"hello|%uh%||there", L"Hello.   There."},
        {L";Language=en", L"hello.|%uh%||there", L"Hello.   There."},
        {L";Language=en", L"hello|%period%|%uh%||there", L"Hello.   There."},
        {L";Language=en", L"hello||%uh%||there", L"Hello.   There."},
        {L";Language=en", L"%uh%||there", L"There."},
        {L";Language=en", L"hello|%uh%|%new-paragraph%|there", L"Hello.   There."},
        {L";Language=en", L"hello|%period%|%uh%|%new-paragraph%|there", L"Hello.   There."},
        {L";Language=en", L"hello|%uh%|%new-paragraph%", L"Hello."},
        {L";Language=en", L"hello|%period%|%uh%", L"Hello."},
        {L";Language=en", L"%uh%", L""},
        {L"pre;Language=en", L"", L""},
        // A break keeps the other words that may have been said there.
        {L"pre;Language=en", L"hello|| nine|two", L"Hello|. nine|___|Two 2|."},
        {L"pre;Language=en", L"hello| nine||two", L"Hello|. nine|___|Two 2|."},
        {L"pre;Language=en", L"hello| nine| ten|two", L"Hello|. nine| Ten|Two 2|."},
        {L";Language=en", L"hello| nine| ten|two", L"Hello.   Two."},
        {L";Language=en", L"hello.||there", L"Hello.   There."},
        // Marks stand before line breaks. A sentence has only one mark at its end.
        {L"pre;Language=en", L"hi|%next-line%|%new-paragraph%|you", L"Hi|.|__|___|You|."},
        {L"pre;Language=en", L"hi|%next-line%", L"Hi|.|__"},
        {L"pre;Language=en", L"hi|%period%|%next-line%|you", L"Hi|.|___|__|You|."},
        {L";Language=en", L"hi|%period%|%next-line%", L"Hi.  "},
        {L"pre;Language=en", L"hi|sir|%colon%|%new-paragraph%|so", L"Hi|sir|：|___|So|."},
        {L"pre;Language=en", L"what|at|ten|_a_m|%period%|so|_etc|%period%",
         L"What|at|10 ten|a.m.|___|So|etc."},
        {L"pre;Language=en", L"so|_etc|%period% x|no", L"So|etc.| X|No|."},
    });
}

TEST(English, writesWords) {
    // An underscore marks a special form: "_mr" becomes "Mr.", the unknown "_x" stays, and "__x"
    // stands for a plain "x". A prefix from @@ to the next @ is removed, so "@@a@b" leaves "b" and
    // "@@a@" leaves nothing, but "@@ab" has no closing @ and stays. Names between percent signs
    // are replaced only if they are the whole alternative, as "%by%x" shows.
    expectTranslations({
        {L"pre;Language=en", L"_mr|smith", L"Mr.|smith|."},
        {L"pre;Language=en", L"@@a@b", L"B|."},
        {L"pre;Language=en", L"@@ab", L"@@ab|."},
        {L"pre;Language=en", L"@@|@@@b|@@a@", L"@@|@@@b|."},
        {L"pre;Language=en", L"so|i'd|i|in|__x|_x", L"So|I'd|I|in|x|_x|."},
        {L"pre;Language=en", L"i'd", L"I'd|."},
        {L"pre;Language=en", L"x %to%|%by% %by%x", L"X To|* %by%x|."},
        // In plain text, a single space is left in place of a filler.
        {L";Language=en", L"hello|%uh%|world", L"Hello world."},
        {L";Language=en", L"well|%comma%|yes", L"Well, yes."},
    });
}

TEST(English, putsBlanksBetweenWords) {
    // Whether a blank is left out depends on both neighbours. A colon joins two numbers ("10：30")
    // but is followed by a blank before "tea", and a currency sign clings to its number on either
    // side. A lone apostrophe joins "it" and "s", yet the same character opens and closes a
    // quotation around "yes". Brackets and curly quotation marks cling to what they enclose, while
    // lone straight double quotation marks keep their blanks.
    const struct {
        const wchar_t* text;
        const wchar_t* expected;
    } cases[] = {
        {L"10|_a_m|on|monday|,|_mr|smith|_etc|and", L"10 a.m. on monday, Mr. smith etc. and."},
        {L"wait|%semicolon%|then|go|...|what|no.|5", L"Wait; then go... what no. 5."},
        {L"the|café|is|über|älter|Škodě|Šle", L"The café is über älter Škodě Šle."},
        {L"20°|is|2|½|cups|of|5|µm", L"20° is 2 ½ cups of 5 µm."},
        // Numbers aren't separated.
        {L"3.5|or|three|point|five|or|.5|or|3|.5", L"3.5 or 3.5 or .5 or 3.5."},
        {L"ten|%colon%|thirty|_p_m|%colon%|tea", L"10：30 p.m.： tea."},
        {L"costs|$|5|.|50|or|£|5|or|£6|or|5|€", L"Costs $5.50 or £5 or £6 or 5€."},
        {L"fifty|%percent%", L"50 %."},
        // Apostrophes, quotation marks and brackets
        {L"john|'s|dogs|%right-quote%|tails|dogs'|tails", L"John's dogs' tails dogs' tails."},
        {L"it|'|s|5|o'|clock|get|'em|the|'90s", L"It's 5 o'clock get 'em the '90s."},
        {L"say|%left-quote%|yes|%right-quote%|or|\"no\"|now", L"Say `yes' or \"no\" now."},
        {L"a|5|\"|pipe|or|\"|no|\"", L"A 5 \" pipe or \" no \"."},
        {L"'|yes|'|“|no|”|or|‘|so|’", L"'yes' “no” or ‘so’."},
        {L"shut|%left-parenthesis%|the|door|%right-parenthesis%|%period%|now",
         L"Shut (the door).   Now."},
        {L"[|x|]|(|y|)", L"[x] (y)."},
        {L"visit|www.example.com|%comma%|or|a@b.com", L"Visit www.example.com, or a@b.com."},
    };
    // Each text gets a new filter, so no state of an unfinished sentence can reach the next case.
    for (const auto& c : cases)
        EXPECT_EQ(utf8(run(makeFilter(L";Language=en").get(), c.text)), utf8(c.expected));
}
