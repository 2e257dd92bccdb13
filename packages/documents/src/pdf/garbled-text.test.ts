/*
 * Checks which text `judgePages` takes for garbled. Each sample stands in a font of its own on the
 * second of two pages, beside readable text, so a verdict must leave that text and the first page
 * untouched.
 */
import { expect, test } from "vitest";
import { judgePages } from "./garbled-text";

/**
 * These are 105 characters, more than any garbled sample has. Such a sample is therefore marked
 * for its 20 or more characters in words, not for filling half the page.
 */
const good = { font: "body", text: "这一段文字提取正常，用来代表页面上其余的内容，它比要判断的部分长得多。".repeat(3) };
const judge = (text: string) => judgePages([[good], [good, { font: "other", text }]]).map((page) => page.text);

test.each([
  ["numbers of shapes", "\x01\x02\x03\x04\x05\x06\x07\x08\x0e\x0f\x10\x11\x12\x13\x14\x15 !\"#$%&'()"],
  ["one number for all", "\x03".repeat(24)],
  ["shifted letters", "7KH\x03TXLFN\x03EURZQ\x03IR[\x03MXPSV\x03RYHU"],
  ["leaps between alphabets", "Ă뺮˞Պʚ뻭ǕʚդŇʚ뻟ƲŇʚœ뻟դœ뻡ćƲŇʚƈŜ"],
  ["rare characters", "䇵㡧銻鞐㔩䭲齅鱦㨾䄄蠤靊㿬䩵躼魕㣇䏩驖鬰"],
  ["GBK as Western letters", "ÕâÊÇÒ»·ÝºÏÍ¬µÄµÚÒ»Ò³ÄÚÈÝ"],
])("%s are marked, on their page alone", (_, text) => expect(judge(text)).toEqual([good.text, `${good.text}[乱码]`]));

// Each sample comes near some rule without breaking it: in the French one 16 of 40 characters are
// accented, a share of 0.4 where 0.55 is the limit.
test.each([
  ["traditional Chinese", "又可以句股相乘為朱實二倍之為朱實四以句股之差自相乘為中黃實"],
  ["Japanese", "これらの機能は常に有効と考えられるため、黙って無視されるフォント"],
  ["Korean", "대한민국의 주권은 국민에게 있고 모든 권력은 국민으로부터 나온다"],
  ["Russian", "Съешь ещё этих мягких французских булок"],
  ["Hindi", "सभी मनुष्यों को गौरव और अधिकारों के मामले में जन्मजात स्वतन्त्रता प्राप्त है"],
  ["French", "Été déjà écoulé, élève préféré à côté du théâtre"],
  ["a formula", "𝐴𝐵=𝜆𝐵𝐶+μ∑αβγ∫𝑓(𝑥)d𝑥≤√2×π÷∞±ℝ∀ε∃δ"],
  ["brackets and bullets of symbol fonts", "\x10 \x11 \uf0b7 \uf8eb \uf8ed \x12 \x13 ".repeat(4)],
  ["tall brackets", "\uf8eb\uf8ec\uf8ec\uf8ed\n".repeat(8)],
  ["dotted lines", `${"\x01 ".repeat(200)}${"\uf02e".repeat(200)}`],
])("%s stays", (_, text) => expect(judge(text)).toEqual([good.text, good.text + text]));
