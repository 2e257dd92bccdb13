/**
 * 一套干净的中文演示文稿版式，每种页面都自带一个主视觉。复制到工作目录后使用：
 *
 *   npm install pptxgenjs
 *
 *   import { createDeck } from "./deck.mjs";
 *   const deck = createDeck({ accent: "1F5FA8" });
 *   deck.cover({ title: "三季度复盘", subtitle: "面向经营会", date: "2024 年 10 月" });
 *   deck.chart({ title: "签约额连续三个月增长", type: "bar", labels: ["7月", "8月"], series: { 签约额: [320, 365] } });
 *   await deck.save("复盘.pptx");
 *
 * 标题写结论。每页都可以带 source（数据来源，显示在页脚）和 notes（演讲者备注）。
 */
import { readFileSync } from "node:fs";

/**
 * Imports at run time so that a missing package ends in advice and exit code 1 instead of a bare
 * stack trace. Any other failure while loading is thrown on, since installing again would not
 * explain it.
 */
async function load(name) {
  try {
    return (await import(name)).default;
  } catch (error) {
    if (error.code !== "ERR_MODULE_NOT_FOUND") throw error;
    console.error("缺少 pptxgenjs。先把本文件复制到工作目录，在那里运行 npm install pptxgenjs，再试一次。");
    process.exit(1);
  }
}
const pptxgen = await load("pptxgenjs");
const sizeOf = await load("image-size"); // 随 pptxgenjs 一起安装

const WIDTH = 13.333;
const MARGIN = 0.7;
/**
 * The area below the title, in inches. It is 13.333 - 1.4 = 11.933 wide and ends at 1.75 + 4.85 =
 * 6.6, clear of the footer at 6.9.
 */
const CONTENT = { x: MARGIN, y: 1.75, w: WIDTH - 2 * MARGIN, h: 4.85 };

/** 手机横着存照片，另记下怎么转正：这里按那个记号（1 到 8）转。PowerPoint 先翻后转。 */
const UPRIGHT = [
  {},
  { flipH: true },
  { rotate: 180 },
  { flipV: true },
  { flipH: true, rotate: 270 },
  { rotate: 90 },
  { flipH: true, rotate: 90 },
  { rotate: 270 },
];

/** 有的软件自己也照那个记号转，照片就转了两次，所以去掉它。 */
function withoutMark(path) {
  const bytes = readFileSync(path);
  // "none" is as long as "Exif", so no byte moves and the lengths recorded in the JPEG stay right,
  // while readers no longer recognise the block that holds the mark.
  bytes.write("none", bytes.indexOf("Exif\0\0"), "latin1");
  return `image/jpeg;base64,${bytes.toString("base64")}`;
}

/**
 * Each page method appends a slide to the one file held here, so the order of calls is the order
 * of slides. Colours are hex without "#". Calling it with no argument gives the default look.
 */
export function createDeck({
  accent = "1F5FA8",
  font = "微软雅黑",
  dark = "1D2330",
  grey = "6B7280",
  light = "F3F5F8",
} = {}) {
  const file = new pptxgen();
  file.layout = "LAYOUT_WIDE";
  file.theme = { headFontFace: font, bodyFontFace: font };
  // Options are spread last, so a caller's value wins: the cover's white title replaces the dark
  // default.
  const text = (options) => ({ fontFace: font, color: dark, margin: 0, ...options });

  // The common frame of the content pages. Their methods pass on what they do not use themselves
  // as rest, which is how source and notes arrive here. The title box ends at 1.45, leaving 0.3
  // before CONTENT begins.
  function page({ title, source, notes }) {
    const slide = file.addSlide();
    slide.addText(
      title,
      text({ x: MARGIN, y: 0.5, w: CONTENT.w, h: 0.95, fontSize: 28, bold: true, valign: "middle", fit: "shrink" }),
    );
    // The source may run to 10.7, and the page number starts at 12.033, so the two cannot overlap.
    if (source) slide.addText(`来源：${source}`, text({ x: MARGIN, y: 6.9, w: 10, h: 0.3, fontSize: 10, color: grey }));
    slide.slideNumber = {
      x: WIDTH - MARGIN - 0.6,
      y: 6.9,
      w: 0.6,
      h: 0.3,
      fontFace: font,
      fontSize: 10,
      color: grey,
      align: "right",
    };
    if (notes) slide.addNotes(notes);
    return slide;
  }

  return {
    /** 需要这里没有的版式时，从它开始。 */
    page,

    // Does not go through page, so the cover shows no slide number or footer.
    cover({ title, subtitle = "", date = "" }) {
      const slide = file.addSlide();
      slide.background = { color: dark };
      slide.addShape("rect", { x: MARGIN, y: 2.55, w: 0.9, h: 0.08, fill: { color: accent } });
      slide.addText(
        title,
        text({
          x: MARGIN,
          y: 2.8,
          w: 11,
          h: 1.4,
          fontSize: 44,
          bold: true,
          color: "FFFFFF",
          valign: "top",
          fit: "shrink",
        }),
      );
      slide.addText(subtitle, text({ x: MARGIN, y: 4.3, w: 11, h: 0.5, fontSize: 20, color: "C9D1DC" }));
      slide.addText(date, text({ x: MARGIN, y: 6.5, w: 11, h: 0.4, fontSize: 14, color: "C9D1DC" }));
    },

    /** type: bar（柱）、line（折线）、pie（占比）。series 形如 { 系列名: [数值…] }，与 labels 一一对应。 */
    chart({ title, type = "bar", labels, series, takeaway, format = "#,##0", horizontal = false, ...rest }) {
      const slide = page({ title, ...rest });
      // All series share the same labels. With labels ["7月", "8月"] and { 签约额: [320, 365] } this
      // gives one entry holding both values, so the bars get one colour, no legend and an axis
      // that starts at zero.
      const data = Object.entries(series).map(([name, values]) => ({ name, labels, values }));
      const isPie = type === "pie";
      // 只有一个系列时给一种颜色，否则每根柱子各是一色，像在暗示分类。
      const colors = data.length > 1 ? [accent, "E08A3C", "5BA08A", "8A93A2"] : [accent];
      // Horizontal bars reverse the category axis, because the first label would otherwise stand
      // at the bottom. Bars hide the value axis since each carries its own number; lines keep the
      // axis and its grid instead.
      slide.addChart(file.charts[type.toUpperCase()], data, {
        ...CONTENT,
        w: takeaway ? 8.2 : CONTENT.w,
        chartColors: isPie ? [accent, "5B8DC9", "9DBBE0", "C7D6EA", "B8BEC8", "8A93A2"] : colors,
        barDir: horizontal ? "bar" : "col",
        barGapWidthPct: 60,
        catAxisOrientation: horizontal ? "maxMin" : "minMax",
        catAxisLabelFontFace: font,
        catAxisLabelFontSize: 12,
        catAxisLabelPos: "low", // 有负数时名称也留在边上，不压在柱子上
        valAxisHidden: type === "bar",
        // 柱子从零开始，长短才和数值成比例。
        ...(type === "bar" && !data.some(({ values }) => values.some((value) => value < 0)) && { valAxisMinVal: 0 }),
        valAxisLabelFormatCode: format,
        valAxisLabelFontSize: 12,
        valGridLine: { style: type === "bar" ? "none" : "solid", color: "E3E6EB", size: 0.5 },
        showLegend: isPie || data.length > 1,
        legendPos: "b",
        legendFontFace: font,
        legendFontSize: 12,
        showValue: type === "bar",
        showPercent: isPie,
        dataLabelFormatCode: isPie ? "0%" : format,
        dataLabelFontSize: 12,
        dataLabelColor: isPie ? "FFFFFF" : dark,
        lineSize: 3,
      });
      // The narrowed chart ends at 0.7 + 8.2 = 8.9, so the text at 9.4 stands clear of it and ends
      // at 12.6, just inside the right margin.
      if (takeaway) {
        slide.addText(
          takeaway,
          text({
            x: 9.4,
            y: CONTENT.y,
            w: 3.2,
            h: CONTENT.h,
            fontSize: 18,
            valign: "middle",
            lineSpacingMultiple: 1.4,
          }),
        );
      }
    },

    /** 一到四个关键数字：[{ value: "38%", label: "复购率", note: "同比 +6 个百分点" }] */
    numbers({ title, items, ...rest }) {
      const slide = page({ title, ...rest });
      // Three items give columns of 11.933 / 3 = 3.978, starting at 0.7, 4.678 and 8.655.
      const width = CONTENT.w / items.length;
      items.forEach(({ value, label, note = "" }, index) => {
        const x = CONTENT.x + index * width;
        if (index > 0) slide.addShape("line", { x, y: 2.5, w: 0, h: 2.6, line: { color: "D5DAE1", width: 1 } });
        // Columns after the first begin 0.35 past their dividing line, while the first stays flush
        // with the title. Taking 0.5 off the width leaves 0.15 free before the next line.
        const column = { x: x + (index > 0 ? 0.35 : 0), w: width - 0.5 };
        slide.addText(
          value,
          text({
            ...column,
            y: 2.4,
            h: 1.4,
            fontSize: items.length > 3 ? 44 : 60,
            bold: true,
            color: accent,
            fit: "shrink",
          }),
        );
        slide.addText(label, text({ ...column, y: 3.9, h: 0.5, fontSize: 20 }));
        slide.addText(note, text({ ...column, y: 4.45, h: 0.7, fontSize: 14, color: grey, valign: "top" }));
      });
    },

    /** 三到五步的流程：[{ name: "采集", detail: "每 5 分钟一次" }] */
    steps({ title, items, ...rest }) {
      const slide = page({ title, ...rest });
      const gap = 0.1;
      // There is one gap fewer than there are steps. Four steps are (11.933 - 0.3) / 4 = 2.908
      // wide, and the last ends exactly at the right margin.
      const width = (CONTENT.w - gap * (items.length - 1)) / items.length;
      items.forEach(({ name, detail = "" }, index) => {
        const x = CONTENT.x + index * (width + gap);
        // The first shape has a flat left side, and the chevrons after it are notched to follow
        // its point. The fill fades by 12 percent a step: 0, 12, 24, 36.
        slide.addText(
          name,
          text({
            shape: index === 0 ? "homePlate" : "chevron",
            x,
            y: 2.4,
            w: width,
            h: 1.1,
            fill: { color: accent, transparency: index * 12 },
            color: "FFFFFF",
            fontSize: 20,
            bold: true,
            align: "center",
            valign: "middle",
          }),
        );
        // Set in from the arrow on both sides, so that neighbouring details stay 0.45 apart.
        slide.addText(
          detail,
          text({ x: x + 0.1, y: 3.75, w: width - 0.35, h: 2.2, fontSize: 16, valign: "top", lineSpacingMultiple: 1.3 }),
        );
      });
    },

    /** 真实图片占右边三分之二，左边是两三句话。图片按框裁切，不变形。 */
    picture({ title, path, points = [], ...rest }) {
      const slide = page({ title, ...rest });
      const frame = { x: 4.9, y: CONTENT.y, w: WIDTH - 4.9 - MARGIN, h: CONTENT.h };
      // Width and height are as stored, before any turning. A picture without a mark counts as 1,
      // upright.
      const { width, height, orientation = 1 } = sizeOf(path);
      // Mark 6, for example, gives { rotate: 90 }. A mark outside 1 to 8 finds no entry and leaves
      // the picture unturned.
      const turn = UPRIGHT[orientation - 1] ?? {};
      // 转的是整个框，所以横躺的照片先要一个横躺的框，中心不变。
      const [w, h] = turn.rotate % 180 === 90 ? [frame.h, frame.w] : [frame.w, frame.h];
      // For mark 6 the box is 4.85 by 7.733 at x 6.34, y 0.31. Turned by 90 degrees about its
      // centre, it covers the frame exactly.
      const [x, y] = [frame.x + (frame.w - w) / 2, frame.y + (frame.h - h) / 2];
      const sizing = { type: "cover", w, h };
      // A marked photo goes in as data with the mark wiped, so that only the turn below applies.
      // Others are passed by path, unchanged.
      const photo = orientation > 1 ? { data: withoutMark(path) } : { path };
      // Dividing both sides by 100 keeps the proportions, which the crop needs; the visible size
      // comes from sizing. Both describe the picture before it is turned.
      slide.addImage({ ...photo, x, y, w: width / 100, h: height / 100, sizing, altText: title, ...turn });
      slide.addText(
        points.map((point) => ({ text: point, options: { breakLine: true, paraSpaceAfter: 12 } })),
        text({
          x: MARGIN,
          y: CONTENT.y,
          w: 3.8,
          h: CONTENT.h,
          fontSize: 18,
          valign: "middle",
          lineSpacingMultiple: 1.3,
        }),
      );
    },

    /** 对比或明细。第一行是表头，第一列是名称；最多八行，再多就放附件。 */
    table({ title, rows, highlightRow, ...rest }) {
      const slide = page({ title, ...rest });
      // Rows are counted with the header as 0, so highlightRow: 1 marks the first data row. Left
      // out, it matches no row. Values go through String, so numbers may be passed as they are.
      const cells = rows.map((row, rowIndex) =>
        row.map((value, column) => ({
          text: String(value),
          options: {
            bold: rowIndex === 0 || rowIndex === highlightRow,
            color: rowIndex === 0 ? grey : rowIndex === highlightRow ? accent : dark,
            fill: { color: rowIndex === highlightRow ? light : "FFFFFF" },
            align: column === 0 ? "left" : "center",
          },
        })),
      );
      // Up to seven rows are 0.65 high. Eight get 4.85 / 8 = 0.606 each, so the table still ends
      // within the content area.
      slide.addTable(cells, {
        x: CONTENT.x,
        y: CONTENT.y,
        w: CONTENT.w,
        rowH: Math.min(0.65, CONTENT.h / rows.length),
        fontFace: font,
        fontSize: 16,
        valign: "middle",
        // 只留横线，顺序是上、右、下、左。
        border: [{ type: "none" }, { type: "none" }, { type: "solid", pt: 0.75, color: "D5DAE1" }, { type: "none" }],
      });
    },

    // Call it last and await it: the file is written asynchronously, with the slides added so far.
    save: (fileName) => file.writeFile({ fileName }),
  };
}
