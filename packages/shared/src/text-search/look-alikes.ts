/**
 * Unicode has parts of Chinese letters as signs of their own, which look like whole letters. Printed pages hold them by
 * the thousand, because fonts draw both with one shape. Here each is followed by the letter that it is read as, as far
 * as Unicode's own normal form does not know it, or knows only the older one (戶).
 */
const pairs = Array.from(
  "⺁厂⺂乛⺃乚⺄乙⺅亻⺆冂⺇𠘨⺈刀⺉刂⺊卜⺋㔾⺌小⺍小⺎兀⺏尣⺐尢⺑𡯂⺒巳⺓幺⺔彑⺕彐⺖忄⺗心⺘扌⺙攵⺛旡⺜日⺝月⺞歺⺠民⺡氵⺢氺⺣灬⺤爫⺥爫⺦丬⺧牛⺨犭" +
    "⺩王⺪𤴔⺫目⺬示⺭礻⺮𥫗⺯糹⺰纟⺱罓⺲罒⺳㓁⺴冗⺵𦉫⺶羊⺷𦍌⺸𦍋⺹耂⺺肀⺻聿⺼肉⺽𦥑⺾艹⺿艹⻀艹⻁虎⻂衤⻃覀⻄西⻅见⻆角⻇𧢲⻈讠⻉贝⻊𧾷⻋车⻌辶⻍辶⻎辶" +
    "⻏邑⻐钅⻑長⻒镸⻓长⻔门⻕𨸏⻖阝⻗雨⻘青⻙韦⻚页⻛风⻜飞⻝食⻞𩙿⻟飠⻠饣⻡𩠐⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻱龜⻲亀⼾户",
);
const letters = new Map(pairs.flatMap((part, index) => (index % 2 === 0 ? [[part, pairs[index + 1]!]] : [])));

const PARTS = /[\u2e80-\u2fd5]/g;

/** The text with letters in the place of parts that only look like them. */
export const withWholeLetters = (text: string): string =>
  text.replace(PARTS, (part) => letters.get(part) ?? part.normalize("NFKC"));

/** Signs apart from their accents, and in one width. Nobody can tell which of the two forms of 户 a printed page has. */
export const plainParts = (text: string): string => withWholeLetters(text).normalize("NFKD").replaceAll("戶", "户");
