/*
 * Runs the agent's actions in a real browser against small pages from a loopback server. Most
 * tests open a page, which navigates and observes, then act through the refs of that observation
 * and compare the answer with what the page itself says. One browser is shared by all tests, so
 * whatever a test leaves behind, such as a selected tab or a question on leaving, meets the next
 * one. That is why some tests end by putting things back.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startAgentBrowser, type AgentBrowser } from "../../../../../tools/testing/agent-browser";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { pdfWith } from "../../../../../tools/sample-files/pdf";
import { endFind, findInPage } from "../page/find";
import { collectTexts } from "../translation/in-page";
import { asksWhoLeaves } from "../unsaved-pages";

/**
 * Keys are the whole path as the server gets it. The pages are template strings, so a backslash
 * meant for a page's script is written twice.
 */
const pages: Record<string, string> = {
  "/reading": `<title>茶铺</title><h1>欢迎</h1><p>今天是<b>好</b>日子，<a href="/tea">新茶</a>到了。</p>
    <label for="who">* 收货人：</label><input id="who" required><input type="password" value="春茶" aria-label="密码">
    <table><tr><td>龙井</td><td><div>杭州</div></td><td><button>选龙井</button></td></tr></table>
    <div style="cursor:pointer"><img alt=""><div>普洱</div><span>¥99</span></div>
    <div style="height:0;overflow:hidden"><div role="option">给读屏的副本</div></div>
    <i class="icon-close" style="cursor:pointer"></i><p hidden>看不见</p><div aria-hidden="true">装饰</div>
    <label><input type="checkbox" name="gift" checked style="opacity:0">送礼</label>
    <label><select name="city"><option>上海</option><option>北京</option></select></label>
    <iframe srcdoc="<button>付款</button>"></iframe><iframe srcdoc="广告" width="0" height="0"></iframe>
    <tea-box></tea-box><script>
      customElements.define("tea-box", class extends HTMLElement {
        connectedCallback() { this.attachShadow({ mode: "open" }).innerHTML = "<button>加茶</button>"; }
      });</script>`,
  "/prices": `<table><thead><tr><th rowspan="2">地区</th><th colspan="2">2025</th></tr><tr><th>收入</th><th>利润</th></tr></thead>
    <tbody><tr><td rowspan="0">华东</td><td>5</td><td rowspan="3">1</td></tr><tr hidden><td>9</td><td>9</td></tr>
    <tr><td>7</td><td style="display:none">8</td><td>2</td></tr><tr></tr></tbody></table>`,
  "/words": `<p>install
    guide, <b>release&nbsp;notes</b></p><textarea>表单 里的字</textarea><input type="password" value="密码">`,
  "/dialog": `<button>后面</button><div style="position:fixed;inset:0;background:white"></div>
    <div role="dialog" aria-modal="true" aria-label="确认" style="position:fixed"><button>好</button><span id="box"></span></div>
    <script>box.attachShadow({ mode: "open" }).innerHTML = "<button>算了</button>"</script>`,
  "/redrawn": `<ul></ul><output></output><script>
    const rows = ["龙井", "普洱"];
    const draw = () => {
      document.querySelector("ul").innerHTML = rows.map((tea) => "<li>" + tea + " <button>删除</button>").join("");
      document.querySelectorAll("button").forEach((button, index) => {
        button.onclick = () => (document.querySelector("output").value = "删除了" + rows[index]);
      });
    };
    draw(); setInterval(draw, 30); setTimeout(() => rows.unshift("白茶"), 500)</script>`,
  "/slow": `<main></main><script>
    fetch("/late").then((answer) => answer.text()).then((text) => (document.querySelector("main").innerHTML = text))</script>`,
  "/late": "<h1>终于来了</h1>",
  "/opener": `<button onclick="window.open('/login')">登录</button>`,
  "/login": `<button onclick="window.close()">允许</button>`,
  "/editor": `<div style="position:relative"><div style="overflow:hidden;width:3px;height:0"><textarea
    aria-label="代码" oninput="drawn.textContent += this.value; this.value = ''"></textarea></div><pre id="drawn"></pre></div>`,
  "/form": `<textarea aria-label="留言"></textarea><script>
    onbeforeunload = (event) => { if (document.querySelector("textarea").value) event.preventDefault() }</script>`,
  "/with-busy-frame": `<textarea aria-label="留言"></textarea><iframe></iframe><script>
    onbeforeunload = (event) => event.preventDefault();
    document.querySelector("iframe").src = "//localhost:" + location.port + "/busy"</script>`,
  "/busy": `<button>广告</button><script>
    onmessage = () => { for (const end = Date.now() + 5000; Date.now() < end; ); }</script>`,
  "/menu": `<style>ul { display: none } li:hover ul { display: block }</style>
    <li>产品<ul><li><a href="#1">茶具</a></li></ul></li>`,
  "/date": `<input type="date" value="2026-04-30">`,
  "/mail": `<div id="root" translate="no"><h1>Inbox</h1><b translate="no">Riziro</b>
    <div contenteditable>Dear <span contenteditable="false">Alice</span><p>see you</p></div></div>`,
  "/effects": `<button id="press">按下</button><button id="notice">保存</button><button id="nothing">复制</button>
    <input id="phone" aria-label="手机"><div role="slider" tabindex="0" aria-label="预算" aria-valuenow="20">|</div><script>
    press.onpointerdown = () => document.body.append("按下了");
    notice.onclick = () => {
      const told = document.createElement("p"); told.textContent = "已保存"; document.body.append(told);
      setTimeout(() => told.remove(), 150);
    };
    phone.oninput = () => (phone.value = phone.value.replace(/\\D/g, "").replace(/^(\\d{3})(\\d{4})(?=\\d)/, "$1-$2-"));
    document.querySelector("[role=slider]").onkeydown = ({ key, target }) =>
      (target.ariaValueNow = +target.ariaValueNow + { ArrowLeft: -5, ArrowRight: 5 }[key]);</script>`,
};
const report = pdfWith("季度报告");
let pdfRequests = 0;
/**
 * The PDF is matched by its beginning, so it may carry a query, and its requests are counted to
 * show whether the file is fetched again.
 */
const site = await startLoopbackServer(async ({ url }, response) => {
  if (url?.startsWith("/report.pdf")) {
    pdfRequests++;
    return response.setHeader("content-type", "application/pdf").end(report);
  }
  // Three seconds are longer than 20 looks at 100 ms each, so the page at /slow is read only if
  // open requests prolong the looking. They are also well within its limit of 10 seconds.
  if (url === "/late") await new Promise((resolve) => setTimeout(resolve, 3_000));
  // A path without an entry, such as a favicon, gets an empty page and not an error.
  response.setHeader("content-type", "text/html; charset=utf-8").end(`<!doctype html>${pages[url!] ?? ""}`);
});
let browser: AgentBrowser;

beforeAll(async () => {
  browser = await startAgentBrowser();
  await browser.actions.newTab(browser.target);
});
afterAll(async () => {
  await browser.close();
  await site.close();
});

/**
 * The refs belong to the observation made here. After another observe in the same test, click and
 * fill of this result would name refs that no longer resolve.
 */
async function open(page: string) {
  const { actions, target } = browser;
  await actions.navigate(target, `${site.url}${page}`);
  const { elements } = await actions.observe(target);
  // Among elements of the same name nth picks one, and -1 is the last. A name that isn't on the
  // page throws here and fails the test.
  const refOf = (name: string, nth = 0) => elements.filter((element) => element.name === name).at(nth)!.ref;
  return {
    lines: elements.map(({ role, name, state }) => [role, name, state && `(${state})`].filter(Boolean).join(" ")),
    click: (name: string, nth?: number) => actions.click(target, refOf(name, nth)),
    fill: (name: string, text: string) => actions.fill(target, refOf(name), text),
    // The script runs in the page as it is at that moment, so this sees what an action really did
    // and not what it reported.
    read: async (script: string) => (await actions.evaluate(target, script)).result,
  };
}

test("a page is read as a person sees it, without what was typed", async () => {
  // Inline words and the link join into one text, and the link is listed again by itself. The
  // password shows as filled without its value. The checkbox counts although it is transparent,
  // while the hidden paragraph, the copy of no height and the empty-sized frame are missing. The
  // last two buttons come from a frame and a shadow root, and the frame has no line of its own.
  expect((await open("/reading")).lines).toEqual([
    "heading 欢迎",
    "text 今天是好日子，新茶到了。",
    "link 新茶",
    "textbox 收货人 (required)",
    "textbox 密码 (filled)",
    "text 龙井 | 杭州",
    "button 选龙井",
    "button 普洱 ¥99",
    "button close",
    "checkbox 送礼 (checked)",
    "combobox city (「上海」)",
    "button 付款",
    "button 加茶",
  ]);
  // The button behind the dialog is missing because the dialog is modal; the one in the dialog's
  // shadow root belongs to it and is listed.
  expect((await open("/dialog")).lines).toEqual(["dialog 确认", "button 好", "button 算了"]);
});

test("an agent learns that it has a PDF before it, and reads the very file that the browser shows", async () => {
  const { actions, target } = browser;
  // The query has a character outside ASCII and the address a fragment, so finding the shown file
  // again must cope with both.
  await actions.navigate(target, `${site.url}/report.pdf?of=甲#page=1`);
  expect(await actions.observe(target)).toMatchObject({
    elements: [],
    note: expect.stringContaining("BrowserExtract"),
  });
  const { items } = await actions.extract(target, {});
  // The parts are joined before they are compared, so the cutting may neither lose nor repeat a
  // character. As latin1 each byte of the file is one character.
  expect((items as { text: string }[]).map(({ text }) => text).join("")).toBe(report.toString("latin1"));
  // The navigation made this one request; observing and extracting took the file from the browser.
  expect(pdfRequests).toBe(1);
  // A PDF has no table elements, so this mode gets a note and no error.
  expect(await actions.extract(target, { mode: "table" })).toMatchObject({ items: [], note: expect.any(String) });
});

test("sites fall back to an upload and a download where nobody would be asked", async () => {
  const page = await open("/form");
  // True as soon as one of the three is there, so false means that all of them are gone. The
  // microphone and camera call below must stay.
  const isThere = `"showOpenFilePicker" in window || "showSaveFilePicker" in window || !!navigator.mediaDevices.getDisplayMedia`;
  expect(await page.read(isThere)).toBe(false);
  expect(await page.read("!!navigator.mediaDevices.getUserMedia")).toBe(true);
});

test("of a long table an agent can read the rows that it names", async () => {
  await open("/reading");
  // The selector names a row and not its table. The row comes back as a table without headers, its
  // cells reduced to their text, the button's included.
  const { items } = await browser.actions.extract(browser.target, { mode: "table", selector: "tr:first-child" });
  expect(items).toEqual([{ headers: [], cells: [["龙井", "杭州", "选龙井"]] }]);
});

test("each figure of a table stands below its heading, and what nobody sees is left out", async () => {
  await open("/prices");
  const read = async (selector?: string) =>
    (await browser.actions.extract(browser.target, { mode: "table", selector })).items[0];
  // 地区 spans both heading rows and 2025 two columns, so the headers below 2025 join into 2025 收入
  // and 2025 利润. A place that a span covers from elsewhere holds an empty string. In the row with
  // 7 the hidden 8 is left out and the third column is covered from above, so 2 lands in the
  // fourth. The hidden row is missing altogether.
  expect(await read()).toEqual({
    headers: ["地区", "2025 收入", "2025 利润"],
    cells: [
      ["地区", "2025", ""],
      ["", "收入", "利润"],
      ["华东", "5", "1"],
      ["", "7", "", "2"],
      ["", "", ""],
    ],
  });
  // Read alone, the row keeps its columns, because spans from rows outside the selection still
  // count. The hidden row counts for nth-child, so this is the one with 7.
  expect(await read("tbody tr:nth-child(3)")).toMatchObject({ cells: [["", "7", "", "2"]] });
  // A hidden row is read when the selector asks for it by name.
  expect(await read("tr[hidden]")).toMatchObject({ cells: [["9", "9"]] });
});

test("a person finds words across line breaks and in fields, and sees in which one", async () => {
  await open("/words");
  const page = await browser.shownPage();
  const find = async (query: string) =>
    (await findInPage(page, { query, matchCase: false, next: false, forward: true })).matches;
  // The source has a line break and spaces between install and guide, and a no-break space in
  // release notes; both match a plain space. The password field holds the word that is sought and
  // must not give a match.
  expect(await Promise.all(["install guide", "release notes", "密码"].map(find))).toEqual([1, 1, 0]);
  // The outline of the textarea tells whether the field is marked: none before the search, solid
  // while its match is shown, none again after endFind.
  const frameOf = () =>
    browser.actions.evaluate(browser.target, "getComputedStyle(document.querySelector('textarea')).outlineStyle");
  expect((await frameOf()).result).toBe("none");
  expect(await find("表单 里")).toBe(1);
  expect((await frameOf()).result).toBe("solid");
  await endFind(page);
  expect((await frameOf()).result).toBe("none");
});

test("what a page draws anew is found in its old place, and never taken for its neighbour", async () => {
  // The list is drawn again every 30 ms, so the observed button is gone by the time of the click.
  // After 500 ms a row comes in at the front: the second place then holds 龙井 and no longer 普洱, so
  // going by place alone would delete the wrong tea.
  const { click, read } = await open("/redrawn");
  // The last one, whether or not the first has come already.
  expect(await click("删除", -1)).toMatchObject({ status: "verified" });
  expect(await read("document.querySelector('output').value")).toBe("删除了普洱");
});

test("a page that is empty until its site has answered is read after that", async () => {
  expect((await open("/slow")).lines).toEqual(["heading 终于来了"]);
});

test("an agent hears what came of a click", async () => {
  const { click } = await open("/effects");
  const { actions, target } = browser;
  // What it has seen outlasts a slip.
  await expect(actions.extract(target, { selector: "!" })).rejects.toThrow("selector 无效");
  // All three clicks use refs from one observation, so neither a failed extract nor an earlier
  // click may make them invalid. This button reacts to pointerdown, before any click event.
  expect(await click("按下")).toMatchObject({ status: "verified" });
  // This button has no handler. Nothing changes in the page, so the click can't be confirmed, and
  // that is reported as unknown and not as failed.
  expect(await click("复制")).toMatchObject({ status: "unknown" });
  // The message leaves the page after 150 ms, so it has to be noticed while it stands there;
  // comparing the page before and long after would miss it.
  expect(await click("保存")).toMatchObject({ status: "verified", appeared: ["已保存"] });
});

test("fields that write in their own way and sliders can be filled", async () => {
  const { fill, read } = await open("/effects");
  // The field puts dashes into what it gets, so its value differs from the text that was asked
  // for. That still has to count as filled.
  expect(await fill("手机", "13800138000")).toMatchObject({ status: "verified" });
  expect(await read("phone.value")).toBe("138-0013-8000");
  // The slider moves by 5 for an arrow key: from 20 to 70 takes ten steps. 71 lies between two
  // steps, so the next fill must fail and tell where the slider stands.
  expect(await fill("预算", "70")).toMatchObject({ status: "verified" });
  await expect(fill("预算", "71")).rejects.toThrow("现在是 70");
});

test("a window that closes itself ends no click in a fault", async () => {
  const { actions, target } = browser;
  const { click } = await open("/opener");
  expect(await click("登录")).toMatchObject({ status: "verified" });
  // The window opened by the click is the last in the list. It has to be selected before
  // observing, or the opener would be read again.
  const opened = actions.listTabs().tabs.at(-1)!;
  actions.selectTab(opened.tabId);
  const { elements } = await actions.observe(target);
  // The click closes the very page in which its outcome would be looked for, and must still come
  // back as verified.
  expect(await actions.click(target, elements[0]!.ref)).toMatchObject({ status: "verified", clicked: "允许" });
  // The first tab is selected again because the tests that follow act in it.
  actions.selectTab(actions.listTabs().tabs[0]!.tabId);
});

test("an editor that draws its text by itself gets it once", async () => {
  const { fill, read } = await open("/editor");
  // The textarea empties itself at each input and the text goes to the pre beside it. Its value
  // therefore can't confirm the fill, and a second try would show the text twice in what is drawn.
  expect(await fill("代码", "茶 = 1")).toMatchObject({ status: "verified" });
  expect(await read("drawn.textContent")).toBe("茶 = 1");
});

test("a page says that something in it is not saved, and stays as it is", async () => {
  const { fill } = await open("/form");
  const page = await browser.shownPage();
  // The page asks only when its textarea has something in it, so an untouched form gives false, a
  // half-written one true and an emptied one false again.
  expect(await asksWhoLeaves(page)).toBe(false);
  await fill("留言", "写到一半");
  expect(await asksWhoLeaves(page)).toBe(true);
  // Asking must leave no dialog open, or the person would see a question about a page that nobody
  // is leaving.
  expect(page.dialogs.pending).toBeNull();
  await fill("留言", "");
  expect(await asksWhoLeaves(page)).toBe(false);
  const { read } = await open("/with-busy-frame");
  // The message keeps the frame's script busy for five seconds. The frame comes from another host
  // name than its page, and the page's own answer must not depend on it.
  await read("frames[0].postMessage('', '*')");
  expect(await asksWhoLeaves(page)).toBe(true);
  // Without this the page would go on asking, and the next test's navigation would meet its
  // question.
  await read("onbeforeunload = null");
});

test("an agent closes no page in which the person has just chosen to stay", async () => {
  const { fill } = await open("/form");
  const page = await browser.shownPage();
  await fill("留言", "写到一半");
  // Makes the page look as if the person had used it this very moment, which the test can't do by
  // hand.
  Object.defineProperty(page.web, "usedAt", { value: performance.now(), configurable: true });
  const { actions, target } = browser;
  const { tabId } = actions.listTabs().tabs[0]!;
  // Navigating away and closing the tab both leave the page, so both have to respect the choice to
  // stay. The first is cancelled, so the same page is still there for the second.
  for (const leave of [() => actions.navigate(target, `${site.url}/late`), () => actions.closeTab(target, tabId)]) {
    // Not awaited yet: leaving settles only after the dialog is answered, so waiting here would
    // block the test. Attaching the expectation now also keeps the rejection from going unhandled.
    const left = expect(leave()).rejects.toThrow("用户选择留在这个网页");
    // The dialog comes up some time after the call, so it is polled for before it can be
    // cancelled.
    await expect.poll(() => page.dialogs.pending?.type, { timeout: 5000 }).toBe("beforeunload");
    page.dialogs.cancel();
    await left;
  }
  // Takes the question away so that the next test can leave the page.
  await page.web.devtools.send("Runtime.evaluate", { expression: "onbeforeunload = null" });
});

test("a date that is written in another way leaves the field as it is, and the agent hears of the right one", async () => {
  const { read } = await open("/date");
  const { actions, target } = browser;
  const fill = { action: "fill", selector: "input", text: "2026/5/1" } as const;
  // The refusal comes back as an answer and not as an error. It names the same day in the form
  // that the field takes, so 2026/5/1 becomes 2026-05-01.
  expect(JSON.stringify(await actions.domAction(target, fill))).toContain("请写成 2026-05-01 的形式");
  // A date field would turn empty if it were given a text it can't read, so the old date shows
  // that nothing was written.
  expect(await read("document.querySelector('input').value")).toBe("2026-04-30");
});

test("a page is translated, and not what somebody is writing in it", async () => {
  const { read } = await open("/mail");
  // The mark on the root, which covers the whole page, does not stop the heading from being
  // collected, but the one on the name inside it does. Nothing of the editable part is taken, not
  // even the piece in it that can't be edited.
  expect(await read(collectTexts)).toEqual(["Inbox"]);
});

test("a menu opens when the pointer rests on it", async () => {
  const { actions, target } = browser;
  expect((await open("/menu")).lines).toEqual(["text 产品"]);
  // The submenu is shown by a hover rule alone, so script focus would not open it; the pointer
  // really has to be on the item. It must still rest there when the page is observed again.
  await actions.domAction(target, { action: "focus", selector: "li" });
  expect((await actions.observe(target)).elements.map(({ name }) => name)).toContain("茶具");
});
