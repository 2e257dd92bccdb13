/*
 * Plays an agent and a person against each other in one browser page and checks where the person's
 * keys land. The pages come from a local site and report each change of their field to it, so the
 * record `told` shows which page received what. The agent's steps are queued before the typing
 * starts and wait for a number of letters, so its navigation, click or closing falls into the
 * middle of a word or sentence. The last test is about questions that pages and the app put in the
 * way of the typing.
 */
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { reply, storedAgentMessages, turnHasEnded } from "./frame/agent";
import { composerOf, send } from "./frame/chat";
import { test } from "./frame/test";

/** Each page is one field, and tells what is written there and what Enter has sent. */
const field = (path: string, script = "") => `<!doctype html><meta charset=utf-8><title>${path}</title>
  <input type=password autofocus style="position:fixed;inset:0;width:100%;height:100%"><output></output><script>
    const field = document.querySelector("input");
    const tell = (what) => fetch("/told?" + encodeURIComponent(JSON.stringify([what + location.pathname, field.value])));
    field.oninput = () => { tell("写在"); document.querySelector("output").value = "写了" + field.value.length };
    field.onkeydown = ({ key }) => { if (key === "Enter") tell("发出") };
    ${script}
  </script>`;

/**
 * The returned `told` is the very object that the server goes on filling, so tests poll it. A
 * script is looked up by path and runs after the field's own handlers are set, so it can use
 * `field`.
 */
async function startSite(scripts: Record<string, string> = {}) {
  const told: Record<string, string> = {};
  const site = await startLoopbackServer(async ({ url = "" }, response) => {
    const { pathname, search } = new URL(url, "http://site");
    if (pathname === "/told") {
      const [what, text] = JSON.parse(decodeURIComponent(search.slice(1))) as [string, string];
      // Each report carries the whole value and replaces the one before: after "c" and "co" in
      // /first, `told` holds just "写在/first": "co". An Enter would add a key of its own that
      // begins with 发出.
      told[what] = text;
      return response.end();
    }
    // The delay keeps the tab loading while the person types on. Reports to /told are still
    // answered meanwhile.
    if (pathname === "/slow") await new Promise((resolve) => setTimeout(resolve, 2500));
    response.setHeader("content-type", "text/html; charset=utf-8").end(field(pathname, scripts[pathname]));
  });
  onTestFinished(site.close);
  return { told, url: site.url };
}

const use = (call: string, input: object) => reply({ call, with: input });
/** The agent goes on when so much stands in the page. */
const afterLetters = (count: number) =>
  use("BrowserWaitFor", { kind: "text", value: `写了${count}`, timeoutMs: 30_000 });
/**
 * With 80 ms for a letter, the 21 letters of "correct horse battery" take about 1.7 s. An agent
 * that waits for five letters is thus ready while 16 are still to come.
 */
const type = (page: Page, text: string) => page.keyboard.type(text, { delay: 80 });
const agent = { permissionMode: "bypassPermissions", settings: { browserRiskAcknowledged: true } } as const;

/** Clicks into the page once it is drawn. */
async function enterPage(page: Page, title: string): Promise<void> {
  await page.getByRole("toolbar", { name: "右侧工作区" }).getByText(title).click();
  const picture = page.locator("[data-page-entrance] canvas").filter({ visible: true });
  // A canvas that nobody has sized is 300 wide by default, so a greater width tells that a picture
  // has arrived.
  await expect.poll(() => picture.evaluate((canvas: HTMLCanvasElement) => canvas.width)).toBeGreaterThan(300);
  await page.waitForTimeout(500);
  // The field fills the whole page, so a click in the middle of the picture meets it.
  await picture.click();
}

test("a password stays in the page in which it is typed, though an agent navigates and closes that", async ({
  startAgent,
}) => {
  const { told, url } = await startSite();
  const { page, provider, sessionId } = await startAgent(agent);
  const secret = "correct horse battery";
  const read = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  // /first opens last and is the page typed in, while /other stays as a second field that would
  // report stray letters. The second wait counts anew, because /slow starts with an empty field,
  // and it keeps the turn open until the person writes there.
  provider.play(
    use("BrowserNewTab", { url: `${url}/other` }),
    use("BrowserNewTab", { url: `${url}/first` }),
    afterLetters(5),
    use("BrowserNavigate", { url: `${url}/slow` }),
    afterLetters(5),
  );
  await send(page, "开始");
  await enterPage(page, "/first");
  await type(page, secret);
  // The whole record is compared: all 21 letters are in /first, although the agent wanted to
  // navigate after five, and no other page has told anything.
  await expect.poll(() => told).toEqual({ "写在/first": secret });

  // The agent has waited for the pause. Its page comes in the middle of the next sentence.
  await expect.poll(async () => (await read())?.tabs.at(-1)?.loading).toBe(true);
  // These 59 letters take about 4.7 s and the answer of /slow 2.5 s, so the page changes under the
  // typing hands.
  await type(page, " and so much more that the site has answered before its end");
  await page.keyboard.press("Enter");
  await page.getByRole("toolbar", { name: "右侧工作区" }).getByText("/slow").waitFor();
  // Just the keys are compared, since /first may have gone on taking letters while /slow was
  // loading. A key for /slow or for a sent Enter would fail here.
  expect(Object.keys(told)).toEqual(["写在/first"]);

  // Also after a pause, who looks at the keys writes in no page that an agent has opened. They click into it.
  await page.waitForTimeout(1500);
  await type(page, "more");
  await enterPage(page, "/slow");
  // Closing is queued before the typing, so it is the agent's next step as soon as five letters
  // stand in /slow.
  provider.play(use("BrowserCloseTab", { tabId: (await read())!.agentTabId! }), reply({ say: "好了" }));
  await type(page, secret);
  // The exact value also proves that the "more" typed before the click did not arrive, or it would
  // stand in front.
  await expect.poll(() => told["写在/slow"]).toBe(secret);
  await expect.poll(async () => (await read())?.tabs.length).toBe(1);
  // The tab is gone now. These letters must reach neither /other, which the keys of `told` would
  // show, nor the message box of the chat.
  await type(page, "the rest");
  await page.keyboard.press("Enter");
  await turnHasEnded(page);
  expect(Object.keys(told)).toEqual(["写在/first", "写在/slow"]);
  expect(await composerOf(page).innerText()).not.toContain("rest");
});

test("the rest of a password stays out of the view that an agent's click has put in its place", async ({
  startAgent,
}) => {
  // The clone takes over the typed value, hence the emptying, but not handlers set as properties,
  // hence its own `oninput`. It reports under a key without a path, which tells the two fields
  // apart though the address stays the same.
  const exchange = `const next = document.body.appendChild(document.createElement("button"));
    next.textContent = "下一步";
    next.style = "position:fixed;right:0;bottom:0;z-index:1";
    next.onclick = () => {
      const other = field.cloneNode();
      other.value = "";
      other.oninput = () => fetch("/told?" + encodeURIComponent(JSON.stringify(["写在下一步", other.value])));
      field.replaceWith(other);
      other.focus();
      document.title = "第二步";
    }`;
  const { told, url } = await startSite({ "/app": exchange });
  const { page, provider } = await startAgent(agent);
  // The count must match the word typed below: "correct" has seven letters, so the click comes
  // when the word is complete.
  provider.play(
    use("BrowserNewTab", { url: `${url}/app` }),
    use("BrowserObserve", {}),
    afterLetters(7),
    use("BrowserClick", { ref: "r1-2" }),
    reply({ say: "好了" }),
  );
  await send(page, "开始");
  await enterPage(page, "/app");
  await type(page, "correct");
  await page.getByRole("toolbar", { name: "右侧工作区" }).getByText("第二步").waitFor();
  await type(page, " horse");
  await page.keyboard.press("Enter");
  await turnHasEnded(page);
  // The new field had the focus when " horse" was typed, yet neither field may have received any
  // of it.
  expect(told).toEqual({ "写在/app": "correct" });
  await enterPage(page, "第二步");
  await type(page, "more");
  await expect.poll(() => told).toMatchObject({ 写在下一步: "more" });
});

test("nobody agrees to a question by writing on, and a page with unsaved input is left only by who wrote there", async ({
  startAgent,
}) => {
  // The question comes at the third letter, "sha", in the middle of a word. The timeout lets the
  // input event end before `confirm` blocks the page, and the title keeps the answer.
  const ask = `field.addEventListener("input", () => {
    if (field.value.length === 3) setTimeout(() => (document.title = confirm("确定删除全部订单？") ? "删了" : "没删"));
  }); onbeforeunload = (event) => event.preventDefault();`;
  const { url } = await startSite({ "/orders": ask });
  const { page, provider, riziro, sessionId } = await startAgent(agent);
  // Without a browser state this is an empty list, so the last check can count to zero.
  const tabs = async () =>
    (await page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId))?.tabs ?? [];
  const question = page.getByRole("alertdialog");
  provider.play(use("BrowserNewTab", { url: `${url}/orders` }), reply({ say: "开了" }));
  await send(page, "开始");
  await turnHasEnded(page);
  await enterPage(page, "/orders");
  await type(page, "shanchu zhege dingdan ");
  await question.getByText("确定删除全部订单？").waitFor();
  // Choosing the next word takes a while.
  await page.waitForTimeout(1500);
  // Space and Enter both press a focused button, so either could have answered the question. It
  // must still be open for the click on 取消.
  await type(page, " bu shanchu ");
  await page.keyboard.press("Enter");
  await question.getByRole("button", { name: "取消" }).click();
  await expect.poll(async () => (await tabs())[0]?.title).toBe("没删");

  provider.play(use("BrowserNavigate", { url: `${url}/next` }), reply({ say: "没有离开" }));
  await send(page, "去下一页");
  await question.getByRole("button", { name: "离开网页" }).waitFor();
  await question.getByRole("button", { name: "取消" }).click();
  await turnHasEnded(page);
  expect(JSON.stringify(storedAgentMessages(riziro, sessionId))).toContain("用户选择留在这个网页");
  // Matching a list also compares its length: there is still one tab, and staying has not been
  // noted as a failed load.
  expect(await tabs()).toMatchObject([{ title: "没删", loadError: null }]);

  // With the tab of its session the page would go, too.
  const tab = page.locator(`[data-tab-id="${sessionId}"]`);
  await tab.click();
  await page.keyboard.press("Control+w");
  await question.getByRole("button", { name: "取消" }).click();
  expect(await tab.count()).toBe(1);
  await tab.click();
  await page.keyboard.press("Control+w");
  await question.getByRole("button", { name: "离开网页" }).click();
  await expect.poll(async () => (await tabs()).length).toBe(0);
});
