/** Figures in Chinese numerals, as cells and cheques have them. */
const kinds = {
  1: { digits: "〇一二三四五六七八九", units: "十百千" },
  2: { digits: "零壹贰叁肆伍陆柒捌玖", units: "拾佰仟" },
  3: { digits: "０１２３４５６７８９", units: "" },
};

/** 386500 is 叁拾捌万陆仟伍佰. In dates one says 十二, elsewhere 一十二. */
export function inNumerals(figure: string, kind: 1 | 2 | 3, isDate = false): string {
  const { digits, units } = kinds[kind];
  const [whole = "", rest] = figure.replaceAll(",", "").split(".");
  const plain = (text: string) => text.replace(/\d/g, (digit) => digits[Number(digit)]!);
  const written =
    units && /^\d{1,16}$/.test(whole) ? counted(whole.replace(/^0+(?=\d)/, ""), digits, units) : plain(whole);
  const spoken = isDate && kind === 1 ? written.replace(/^一十/, "十") : written;
  return rest === undefined ? spoken : `${spoken}.${plain(rest)}`;
}

function counted(whole: string, digits: string, units: string): string {
  const zero = digits[0]!;
  const written = [...whole].map((sign, index) => {
    const place = whole.length - 1 - index;
    const group = place % 4 === 0 ? ["", "万", "亿", "兆"][place / 4]! : "";
    return (sign === "0" ? zero : digits[Number(sign)]! + (units[(place % 4) - 1] ?? "")) + group;
  });
  return (
    written
      .join("")
      .replace(new RegExp(`${zero}+`, "g"), zero)
      // Of groups that are empty only a zero is said.
      .replace(new RegExp(`([亿兆])(?:${zero}[万亿])+${zero}?`, "g"), `$1${zero}`)
      .replace(new RegExp(`${zero}(?=[万亿兆])`, "g"), "")
      .replace(new RegExp(`(.)${zero}$`), "$1")
  );
}
