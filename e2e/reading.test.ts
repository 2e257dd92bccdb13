/*
 * Scrolls through conversations while they grow, load, change size or are cut off, and checks that
 * the line being read keeps its place. Positions are measured inside the page: comesToRest waits
 * until a scroll is over, then watchWhatIsRead fixes on a paragraph and later tells the furthest
 * it has strayed. A watch that begins during a scroll would count that scroll as straying, so the
 * order matters. Other tests send hostile, huge, failing or deleted messages through the same
 * view. Prepared conversations are opened by title, while two tests start a chat of their own.
 */
import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";
import { ask, composerOf, editorOf, messagesOf, replyHasEnded, send, storedMessages } from "./frame/chat";
import { startScreenReader } from "./frame/screen-reader";
import { testInConversations } from "./frame/shared-chat";

const regionOf = (page: Page) => page.getByRole("group", { name: "对话内容" });
const toLatest = (page: Page) => page.getByRole("button", { name: "回到最新消息" });
const topOf = (text: Locator) => text.evaluate((element) => element.getBoundingClientRect().top);
/**
 * Zero at the very end. Scroll positions can be fractions of a pixel, so the tests ask for less
 * than 1 and not for 0.
 */
const distanceToEnd = (page: Page) =>
  regionOf(page).evaluate(({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop);
const paragraphs = (name: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${name}第 ${index} 段。`).join("\n\n");
const diagram = (lines: string) => `\`\`\`mermaid\n${lines}\n\`\`\``;

const numbered = Array.from({ length: 200 }, (_, index) => `消息 ${index}`);
// The view begins with the last thirty messages, 170 to 199. Number 169 is the first one above
// them, so its diagram and formula are drawn when older messages come in.
numbered[169] = `${diagram("flowchart TD\n甲 --> 乙 --> 丙")}\n\n$$\\begin{align} a &= b \\\\ c &= d \\end{align}$$`;
const wrapped = "一段很长的文字，换行以后仍要留在原处。".repeat(12);
const chapters = Array.from({ length: 150 }, (_, index) => `## 第 ${index} 节\n\n${wrapped}\n\n$$x^${index}$$`);
const test = testInConversations([
  { title: "甲" },
  { title: "乙" },
  { title: "长谈", messages: numbered },
  { title: "长文", messages: ["写一本书", chapters.join("\n\n")] },
  { title: "敌意" },
  { title: "长对话", messages: Array.from({ length: 24 }, (_, index) => `第 ${index} 条。${wrapped}`) },
]);

/** The wheel and the keys scroll over several frames. */
const comesToRest = (page: Page) =>
  regionOf(page).evaluate(async (region) => {
    // Rest means fifteen frames in a row without movement, as a single still frame can fall
    // between two steps of a scroll. No position equals the -1 at the start, so the first frame
    // doesn't count.
    for (let still = 0, top = -1; still < 15; top = region.scrollTop) {
      await new Promise(requestAnimationFrame);
      still = region.scrollTop === top ? still + 1 : 0;
    }
  });

/** Watches what stands in the middle of the view, in every frame. Tells how far it has strayed; Infinity if it went. */
async function watchWhatIsRead(page: Page, jumpTo?: number): Promise<() => Promise<number>> {
  const watch = await regionOf(page).evaluateHandle((region, scrollTop) => {
    // The jump is made in the same call that picks the paragraph, so whatever it sets off comes
    // after the watch has begun.
    if (scrollTop !== undefined) region.scrollTop = scrollTop;
    const middle = region.getBoundingClientRect().top + region.clientHeight / 2;
    // Takes the first paragraph that begins below the middle. There has to be one, or the next
    // line fails.
    const read = [...region.querySelectorAll("p")].find((text) => text.getBoundingClientRect().top > middle)!;
    const { top } = read.getBoundingClientRect();
    const seen = { strayed: 0 };
    // The scroller's observer is older, so it has had its turn in the frame by then.
    const look = () => {
      // A paragraph that was thrown away and drawn anew counts as gone, even if the same words
      // stand in the same spot.
      const now = read.isConnected ? read.getBoundingClientRect().top : Infinity;
      // Keeps the largest distance, so a jump that is put right a frame later still shows.
      seen.strayed = Math.max(seen.strayed, Math.abs(now - top));
    };
    // Whatever grows or comes in changes the height of the content. Resize observers run after
    // layout and before painting, so this measures what the reader is about to see.
    new ResizeObserver(look).observe(region.firstElementChild!);
    return { seen, look };
  }, jumpTo);
  // One more look at the end catches a shift that came without a change of size.
  return () => watch.evaluate(({ seen, look }) => (look(), seen.strayed));
}

test("the view follows a reply, stays where the reader turns to, and follows again", async ({ openConversation }) => {
  const { page, provider } = await openConversation("甲");
  // It would go on for ten minutes.
  const more = Array.from({ length: 6000 }, (_, index) => [{ say: `续第 ${index} 段。\n\n` }, { waitMs: 100 }]);
  provider.play({ steps: [{ think: "先想一想。" }, { say: `${paragraphs("", 60)}\n\n` }, ...more.flat()] });
  await send(page, "请写");
  await messagesOf(page).getByRole("button", { name: /思考/ }).press("Enter");
  await regionOf(page).press("End");
  await page.getByText("续第 5 段。", { exact: true }).waitFor();
  await expect.poll(() => topOf(page.getByText("第 40 段。", { exact: true }))).toBeLessThan(0);
  // The button tells whether the view follows: it is gone while the view does and appears once the
  // reader has turned away.
  await expect.poll(() => toLatest(page).count()).toBe(0);

  await regionOf(page).hover();
  await page.mouse.wheel(0, -400);
  await toLatest(page).waitFor();
  await comesToRest(page);
  const strayedWhileGrowing = await watchWhatIsRead(page);
  const before = await distanceToEnd(page);
  // The reply has to grow by more than 200 pixels below the reader first, since a paragraph that
  // stays put proves nothing while nothing is added.
  await expect.poll(() => distanceToEnd(page)).toBeGreaterThan(before + 200);
  expect(await strayedWhileGrowing()).toBeLessThan(1);

  // The end moves on while the reply grows, so one turn of the wheel can fall short of it. It is
  // repeated until the button goes.
  await expect.poll(() => page.mouse.wheel(0, 5000).then(() => toLatest(page).count())).toBe(0);
  await regionOf(page).press("PageUp");
  await toLatest(page).waitFor();
  await comesToRest(page);

  // The reply becomes a stored one under the reader's eyes.
  const strayed = await watchWhatIsRead(page);
  // Breaks off a reply that still has minutes to run. Its paragraphs have to remain the same
  // elements when it is stored, or the watch reports Infinity.
  await page.keyboard.press("ControlOrMeta+Shift+Backspace");
  await replyHasEnded(page);
  await page.getByText("（已中止）").waitFor();
  expect(await strayed()).toBeLessThan(1);
  // The thoughts that were opened at the start are neither lost nor doubled when the reply is
  // stored.
  expect(await page.getByText("先想一想。").count()).toBe(1);

  const mark = page.getByText("续第 5 段。", { exact: true });
  const top = await topOf(mark);
  await page.getByRole("tab", { name: "乙" }).click();
  await page.getByRole("heading", { name: /^(早上好|下午好|晚上好|夜深了)$/ }).waitFor();
  await page.getByRole("tab", { name: "甲" }).click();
  // Each conversation keeps its own place: after a visit to the other tab, the paragraph stands
  // within a pixel of where it was.
  await expect.poll(async () => Math.abs((await topOf(mark)) - top)).toBeLessThan(1);

  await toLatest(page).click();
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(1);
  await regionOf(page).press("Home");
  await toLatest(page).waitFor();
  // The reader is at the very top and no longer following, but a question of their own takes them
  // back to the end.
  await ask(page, "再写");
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(1);
});

test("words that are found far up in a long reply come into view", async ({ openConversation }) => {
  const { page } = await openConversation("长文");
  await page.getByRole("heading", { name: "第 149 节" }).waitFor();
  await page.keyboard.press("ControlOrMeta+F");
  await page.keyboard.type("第 40 节");
  await page.getByRole("option").first().waitFor();
  await page.keyboard.press("Enter");
  const found = page.getByRole("heading", { name: "第 40 节" });
  // A heading that isn't visible has no box, and top then falls back to 0. That lies outside the
  // range, so the poll goes on until the heading stands well inside the window.
  await expect.poll(async () => (await found.boundingBox())?.y).toSatisfy((top = 0) => top > 100 && top < 700);
});

test("older messages, diagrams and formulas come in above without moving what is read", async ({
  openConversation,
}) => {
  const { page } = await openConversation("长谈");
  await page.getByText("消息 199").waitFor();
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(1);
  expect(await messagesOf(page).count()).toBe(30);

  // 300 pixels from the top is near enough to bring in older messages, which push in above the
  // watched paragraph.
  const strayed = await watchWhatIsRead(page, 300);
  await page.getByRole("img", { name: "图表" }).waitFor();
  const formula = page.locator(".katex-display");
  await formula.waitFor();
  // Its numbers stand in it.
  await expect.poll(() => formula.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
  expect(await strayed()).toBeLessThan(1);

  // One press of Home brings in a part of the older messages, so it is repeated until all 200 are
  // there.
  await expect
    .poll(() =>
      regionOf(page)
        .press("Home")
        .then(() => messagesOf(page).count()),
    )
    .toBe(200);

  // Heads of code and diagrams stick while their block is read, and never lie over the way back.
  await page
    .locator("figcaption")
    .first()
    .evaluate((head) => {
      // Moves the head of the block to the height of the button. With the head at 900 and the
      // button at 600, the view scrolls 300 further and the two meet.
      const wayBack = document.querySelector("[data-scroll-to-bottom]")!;
      const below = head.getBoundingClientRect().top - wayBack.getBoundingClientRect().top;
      head.closest("[role=group]")!.scrollTop += below;
    });
  // Playwright clicks an element only if nothing else would receive the click, so a head that lay
  // over the button would make this step time out.
  await toLatest(page).click();
  await expect.poll(() => distanceToEnd(page)).toBeLessThan(1);
});

test("whoever goes to a message that a search has found reads on from there", async ({ openConversation }) => {
  const { page } = await openConversation("乙");
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  // The search starts in 乙, so the first hit also has to change the conversation. Both messages
  // lie above the thirty that are loaded at first.
  for (const number of [42, 120]) {
    await page.keyboard.press("ControlOrMeta+Shift+F");
    await page.getByRole("searchbox").fill(`消息 ${number}`);
    await page.getByRole("option", { name: `消息 ${number}` }).waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await expect.poll(focused).toContain(`消息 ${number}`);
    await page.keyboard.press("PageUp");
    // PageUp goes from the found message to the one before it, 42 to 41, which shows that reading
    // goes on from there and not from the end.
    await expect.poll(focused).toContain(`消息 ${number - 1}`);
  }
  await page.keyboard.press("ControlOrMeta+Shift+F");
  await page.getByRole("searchbox").press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The search is left without a choice, so the focus returns to 119, where PageUp had led from
  // 120.
  await expect.poll(focused).toContain("消息 119");
});

test("what a reply says stays text: nothing in it runs, loads or leads away", async ({ openConversation }) => {
  const { page, provider } = await openConversation("敌意");
  const asked: string[] = [];
  // Listens before the reply is played, so that no early request is missed. The addresses that
  // must not be loaded carry the word leak.
  page.on("request", (request) => void (request.url().includes("leak") && asked.push(request.url())));
  const leak = `${provider.url}/leak`;
  // Raw HTML, Markdown links and images, a formula with a link, and diagrams with labels, clicks
  // and pictures each make an attempt of their own. The plain code at the end serves the check of
  // copying.
  const say = [
    `<script>window.hasRun = true</script>\n<img src="${leak}" onerror="window.hasRun = true">`,
    `[点我](javascript:window.hasRun=true) ![远处的图](${leak}.png) ![近处的图](/leak.png) [官网](https://example.com)`,
    "**$5** 和 $10，而 $x^2$ 与 \\(y\\) 是公式，$\\href{javascript:alert(1)}{z}$ 不是链接",
    diagram(
      `flowchart LR\nA["节点<img src='/leak' onerror='window.hasRun=true'>"] --> B\nclick A "${leak}"\nclick B call eval()`,
    ),
    diagram('flowchart LR\nA@{ img: "/leak.png" }'),
    diagram("zenuml\nA->B: 你好"),
    "```ts\nconst answer = 42;\n```",
  ].join("\n\n");
  // Diagrams bring styles with them. The variable is read before and after, to show that none of
  // them changes the window around the reply.
  const borderColour = () => page.evaluate(() => getComputedStyle(document.body).getPropertyValue("--border"));
  const border = await borderColour();
  provider.play({ steps: [{ say }], seed: 3 });
  await ask(page, "请答");
  const reply = messagesOf(page, "assistant");
  // Two of the three diagrams come out as drawings. Waiting for them lets the checks below see a
  // finished reply, in which anything that loads on drawing has had its chance.
  await expect.poll(() => reply.locator("[role=img] svg[id^=riziro-mermaid]").count()).toBe(2);
  // The link and the node are clicked before the checks, so that whatever runs on a click shows in
  // them too.
  await reply.getByText("点我").click();
  await reply.getByRole("img", { name: "图表" }).getByText("节点").click();

  expect(await reply.innerText()).toContain("<script>window.hasRun = true</script>");
  // An amount of money must not open a formula: $5 stays bold text. The three formulas are the
  // square of x, y, and z without its link.
  expect(await reply.locator("strong").innerText()).toBe("$5");
  await expect.poll(() => reply.locator(".katex").count()).toBe(3);
  // The `*|` also matches xlink:href, which links in a drawing can use and a plain [href] would
  // miss.
  const links = await reply.locator("[*|href]").evaluateAll((all) => all.map((link) => link.getAttribute("href")));
  expect(links).toEqual(["https://example.com"]);
  expect(await reply.locator(".riziro-reading :is(img, script)").count()).toBe(0);
  expect(await page.evaluate(() => "hasRun" in window)).toBe(false);
  expect(asked).toEqual([]);
  expect(await borderColour()).toBe(border);

  const code = reply.locator(".code-block-wrapper", { hasText: "TypeScript" });
  await code.locator("span[style*=color]", { hasText: "42" }).waitFor();
  await code.getByRole("button", { name: "复制" }).click();
  await code.getByRole("button", { name: "已复制" }).waitFor();
  // Pasting shows what was really copied: the code alone, without its fence or the name of the
  // language.
  await composerOf(page).press("ControlOrMeta+V");
  await expect.poll(() => editorOf(page).evaluate((field) => field.textContent)).toBe("const answer = 42;");
});

test("no text freezes or blanks the window", async ({ startChat }) => {
  // Forty names joined by & count as one side of an arrow, so a row on both sides asks for 40 × 40
  // = 1600 arrows.
  const nodes = (name: string) => Array.from({ length: 40 }, (_, index) => name + index).join(" & ");
  // Depth, length and self-reference are tried apart: quotes 5000 levels deep, a line of a million
  // letters, a macro that doubles itself without end.
  const hostile = {
    引用: `${">".repeat(5000)} 深`,
    列表: Array.from({ length: 400 }, (_, depth) => `${"  ".repeat(depth)}- 深`).join("\n"),
    括号: `${"[".repeat(9000)}a${"]".repeat(9000)}`,
    强调: `${"*a ".repeat(700)}${" a*".repeat(700)}\n\n`.repeat(20),
    长行: "a".repeat(1_000_000),
    长代码: `\`\`\`js\n${"a=1;".repeat(250_000)}\n\`\`\``,
    多行: `\`\`\`js\n${"a = 1;\n".repeat(100_000)}\`\`\``,
    多段: "段\n\n".repeat(100_000),
    表格: `|a|b|\n|-|-|\n${"|1|2|\n".repeat(5000)}`,
    公式: `$$${"{".repeat(8000)}$$\n\n$$\\def\\a{\\a\\a}\\a$$`,
    坏图: diagram("flowchart TD\nA --> ((("),
    密图: diagram(`flowchart TD\n${nodes("a")} --> ${nodes("b")}`),
  };
  const conversations = Object.entries(hostile).map(([title, text]) => ({
    title,
    messages: ["问", `${text}\n\n${title}完`],
  }));
  const { page } = await startChat({ conversations });
  for (const { title } of conversations) {
    await page.getByRole("tab", { name: title }).click();
    // The closing words stand behind the hostile text, so finding them shows that the reply was
    // drawn to its end.
    await page.waitForFunction((end) => document.querySelector("[role=feed]")?.textContent.includes(end), `${title}完`);
    // One diagram is broken and the other too dense, and both have to end in words instead of a
    // drawing.
    if (title.endsWith("图")) await page.getByText("图表无法绘制").waitFor();
    // Filling the field needs a page that still responds, so a frozen window fails here.
    await composerOf(page).fill("还能写");
  }
});

test("a reply that failed or never began leads on, and deleting says how much goes", async ({ startChat }) => {
  const { page, provider, riziro } = await startChat({
    settings: { userMessagePosition: "left", chatContentWidth: 600 },
  });
  // The first question is refused with an error; the retry gets the second entry, which never says
  // a word.
  provider.play({ refusal: { status: 401, message: "key revoked" } }, { steps: ["silence"] });
  await ask(page, "你好");
  const reply = messagesOf(page, "assistant");
  await reply.getByText("key revoked").waitFor();
  await reply.getByRole("button", { name: "打开渠道设置" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "添加渠道" }).waitFor();
  await page.keyboard.press("Escape");

  const column = (await reply.boundingBox())!;
  // Of the 600 pixels set above, 48 don't go to the text, which leaves 552. The question has to
  // begin at the same left edge as the reply.
  expect(column.width).toBe(600 - 48);
  expect((await page.locator(".riziro-question").boundingBox())!.x).toBe(column.x);
  expect((await editorOf(page).boundingBox())!.width).toBeLessThanOrEqual(column.width);

  await reply.getByRole("button", { name: "重试" }).click();
  // The second POST is the retry. Stopping before it was sent would not test a reply that was
  // asked for but has not begun.
  await expect.poll(() => provider.requests.filter(({ method }) => method === "POST").length).toBe(2);
  await page.getByRole("button", { name: /^停止/ }).click();
  await reply.getByText("回复在开始之前已停止").waitFor();
  // Listening begins before the key is pressed, so that the announcement of the other version
  // isn't missed.
  const { told } = await startScreenReader(page);
  await reply.getByRole("button", { name: "上一个版本" }).press("Enter");
  await reply.getByText("key revoked").waitFor();
  await expect.poll(told).toContain("版本 1 / 2，回复：认证失败");

  await messagesOf(page, "user").getByRole("button", { name: "删除" }).press("Enter");
  // The question and both versions of its reply make three, so the version that isn't on show is
  // counted too.
  await page.getByRole("alertdialog").getByText("将删除 3 条消息").waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: /^(早上好|下午好|晚上好|夜深了)$/ }).waitFor();
  await expect.poll(() => storedMessages(riziro)).toEqual([]);
  // The button that had the focus went with the message, so the focus has to find its way to the
  // editor.
  await expect.poll(() => editorOf(page).evaluate((field) => field === document.activeElement)).toBe(true);
});

test("another size of the page wraps all text anew around the line that is read", async ({ openConversation }) => {
  const { page } = await openConversation("长对话");
  await regionOf(page).hover();
  await page.mouse.wheel(0, -2500);
  await comesToRest(page);
  /** The message a third below the upper edge, and how far down in it that is. */
  const whatIsRead = () =>
    regionOf(page).evaluate((region) => {
      const line = region.getBoundingClientRect().top + region.clientHeight / 3;
      const read = [...region.querySelectorAll("p")].find((each) => each.getBoundingClientRect().bottom > line)!;
      const { top, height } = read.getBoundingClientRect();
      // Six characters reach past the number, as in "第 12 条". The share is rounded to tenths,
      // because new wrapping shifts the line a little within its paragraph: 50 pixels into 120
      // gives 4.
      return { text: read.textContent.slice(0, 6), share: Math.round(((line - top) / height) * 10) };
    });
  const width = () => page.evaluate(() => innerWidth);
  const [before, normal] = [await whatIsRead(), await width()];

  for (let press = 0; press < 3; press++) await page.keyboard.press("Control+=");
  // Three steps enlarge the page to one and a half times its size, so a width of 1200 becomes 800.
  await expect.poll(width).toBe(Math.floor(normal / 1.5));
  await expect.poll(whatIsRead).toEqual(before);
  await page.keyboard.press("Control+0");
  await expect.poll(width).toBe(normal);
  // Compared with the first reading again, so that small shifts from the two changes of size can't
  // add up unseen.
  await expect.poll(whatIsRead).toEqual(before);
});
