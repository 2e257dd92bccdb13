/*
 * Fixes the behaviour of the three deck functions: when a message turns the deck tools on or off,
 * which visual a slide is given, and what the audit complains about. Packages are plain objects
 * with entry names and scraps of XML, so no real PPTX is read. The audit test with a plan builds
 * it through `buildDeckVisualPlan`, so a change to the word lists there can also change the
 * complaints expected here.
 */
import { expect, test } from "vitest";
import { auditPptxPackage, buildDeckVisualPlan, decidePptCapability } from ".";

test.each<[message: string, active: boolean, reason: string]>([
  ["帮我做一份季度复盘的 PPT", false, "explicit_ppt_intent"],
  ["把附件整理成幻灯片", false, "explicit_ppt_intent"],
  ["帮我做一节浮力的课件", false, "explicit_ppt_intent"],
  ["Turn this report into slides, please", false, "explicit_ppt_intent"],
  ["优化 roadshow.pptx 的排版", false, "explicit_ppt_intent"],
  ["总结一下这份 PPT", false, "no_ppt_intent"],
  ["做一份周报", false, "no_ppt_intent"],
  ["把 pptextract 脚本改一下", false, "no_ppt_intent"],
  ["周报呢？", true, "active_session"],
  ["不要 PPT 默认模板，换深色", true, "active_session"],
  ["结束 PPT 的最后一页用二维码", true, "active_session"],
  ["这页不用写 PPT 备注", true, "active_session"],
  ["退出 PPT 模式", true, "explicit_exit"],
  ["先不做PPT了，帮我写周报", true, "explicit_exit"],
  ["PPT 就到这里，谢谢", true, "explicit_exit"],
  ["幻灯片先不用做了", true, "explicit_exit"],
  ["Stop working on the presentation.", true, "explicit_exit"],
])("%j with an active deck %s: %s", (userMessage, active, reason) => {
  // `active` also stands for the existing project, so "deck_continuation" cannot come up in this
  // table; the next test covers it.
  const decision = decidePptCapability({ userMessage, active, hasActiveDeckProject: active });
  expect(decision.reason).toBe(reason);
  expect(decision.active).toBe(reason !== "no_ppt_intent" && reason !== "explicit_exit");
});

test("a deck that exists is taken up again", () => {
  const decide = (userMessage: string) =>
    decidePptCapability({ userMessage, active: false, hasActiveDeckProject: true }).decision;
  // Neither message names a deck. "第三页" is what resumes the project, and the session is inactive
  // so that "active_session" does not answer first.
  expect([decide("第三页换成柱状图"), decide("今天天气如何")]).toEqual(["activate", "inactive"]);
});

test("every slide gets one hero visual", () => {
  // A slide without a number takes its position, hence 3 after the explicit 7. An empty purpose
  // falls back to the title.
  const plan = buildDeckVisualPlan(" 年度复盘 ", [
    { title: "封面", purpose: "客户增长趋势" },
    { title: "系统架构", slideNumber: 7 },
    { title: "客户案例", purpose: "" },
    { title: "谢谢" },
  ]);
  expect(plan.deckIntent).toBe("年度复盘");
  expect(plan.slides.map(({ slideNumber, heroVisual }) => [slideNumber, heroVisual])).toEqual([
    [1, "chart"],
    [7, "diagram"],
    [3, "real_image"],
    [4, "data_typography"],
  ]);
  // The query is built from the untrimmed intent, which explains its leading blank and the two
  // blanks in the middle.
  expect(plan.slides[2]).toEqual({
    slideNumber: 3,
    slidePurpose: "客户案例",
    heroVisual: "real_image",
    materialQuery: " 年度复盘  客户案例",
  });
  expect(() => buildDeckVisualPlan(" ", [{ title: "a" }])).toThrow("deckIntent 必填");
  expect(() => buildDeckVisualPlan("a", [])).toThrow("至少需要一页大纲");
});

test.each([
  [0, "<a:tbl><a:tr/></a:tbl>"],
  [0, '<a:rPr sz="6000"/>'],
  [0, '<a:prstGeom prst="chevron"/>'],
  [1, '<a:rPr sz="2800"/><a:prstGeom prst="roundRect"/>'],
])("%i complaints about texts with %s", async (count, xml) => {
  // One shape and five texts without an image would bring exactly one complaint, so each row shows
  // whether its XML counts as a main visual. Size 6000 reaches the limit of 3600 and 2800 does
  // not; "chevron" counts and "roundRect" does not.
  const slide = `<p:sp>${xml}${"<a:t>文</a:t>".repeat(5)}</p:sp>`;
  const audit = await auditPptxPackage({ filePath: "a", entryNames: ["ppt/slides/slide1.xml"], readText: () => slide });
  expect(audit.slides[0]!.issues).toHaveLength(count);
});

test("the audit follows the slides' numbers and compares them with the plan", async () => {
  const texts = "<a:t>文</a:t>".repeat(5);
  const files: Record<string, string> = {
    "ppt/slides/slide10.xml": `<p:sp>${texts}</p:sp><p:spPr/>`,
    "ppt/slides/slide2.xml": `<p:pic><a:blip r:embed="rId2"/></p:pic>${texts}`,
    "ppt/slides/slide1.xml": "<p:sp><a:t>标题</a:t></p:sp>",
    "ppt/slides/_rels/slide1.xml.rels": "",
    "ppt/media/image1.png": "",
  };
  // The names are listed out of order on purpose of the sorting: slide10.xml has to come out as
  // slide 3. Its plan entry "谢谢" asks for no image, so only the general complaint remains, while
  // "客户" on slide 1 demands one.
  const deck = { filePath: "a.pptx", entryNames: Object.keys(files), readText: (name: string) => files[name]! };
  const plan = buildDeckVisualPlan("复盘", [{ title: "客户" }, { title: "产品" }, { title: "谢谢" }, { title: "完" }]);

  const audit = await auditPptxPackage(deck, plan);
  expect(audit).toMatchObject({ slideCount: 3, mediaCount: 1, chartCount: 0, embeddedCount: 0, needsRevision: true });
  expect(audit.slides[1]).toMatchObject({ slideNumber: 2, imageCount: 1, shapeCount: 0, textCount: 5, issues: [] });
  expect(audit.reasons).toEqual([
    "视觉计划页数与实际 PPT 页数不一致",
    "第 1 页：视觉计划要求真实图片，但该页未嵌入图片",
    "第 3 页：该页主要由文本与几何形状构成，缺少可验证主视觉",
  ]);
  // Without a plan no page counts are compared, which leaves the two reasons an empty package
  // brings by itself.
  const empty = await auditPptxPackage({ filePath: "a.pptx", entryNames: [], readText: () => "" });
  expect(empty.reasons).toEqual(["PPTX 中没有可审计的幻灯片", "整套 PPT 没有嵌入图片或原生图表，属于模板化形状输出"]);
});
