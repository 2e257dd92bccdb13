/*
 * Checks how a chat shows replies and questions: the order of a reply's parts before and after a
 * reload, a refusal reported by an alert, the banner leading back to a question scrolled out of
 * view, and pictures fetched only on request. A loopback server plays the remote picture host and
 * records requested paths in `asked`, which lets the picture test prove that nothing was fetched
 * before a click. The stored conversations are set up once, and each test opens one by its title.
 */
import { afterAll, expect } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { ask, messagesOf } from "./frame/chat";
import { testInConversations } from "./frame/shared-chat";

const png = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
/**
 * Shared by the whole module and not cleared between tests, so the picture test's first check
 * holds only while no other test makes the server answer.
 */
const asked: string[] = [];
const { url: origin, close } = await startLoopbackServer(({ url }, response) => {
  asked.push(url!);
  response.end(url === "/page" ? "<html>" : Buffer.from(png, "base64"));
});
afterAll(close);
/**
 * The zero bytes are joined on before encoding, because gluing two base64 strings together would
 * leave padding in the middle. The result is over 66,000 characters long.
 */
const large = Buffer.concat([Buffer.from(png, "base64"), Buffer.alloc(50_000)]).toString("base64");
const pictures = `![近](data:image/png;base64,${large})\n\n![远](${origin}/a.png?x=1)\n\n![假](${origin}/page)`;

const long = Array.from({ length: 60 }, (_, line) => `第 ${line} 段`).join("\n\n");
const test = testInConversations([
  { title: "天气" },
  { title: "长", messages: ["第一问", long, "第二问", long] },
  { title: "图", messages: ["画", pictures] },
]);

test("a reply shows its parts in their order, and a failure once", async ({ openConversation }) => {
  const { page, provider } = await openConversation("天气");
  const reply = messagesOf(page, "assistant").last();
  provider.play(
    { steps: [{ say: "我先查一下。" }, { call: "weather", with: { city: "昆明" } }] },
    { steps: [{ say: "步骤：\n\n1. ```sh\n   npm test\n   ```\n2. 看结果\n\n**完**" }] },
  );
  await ask(page, "天气如何？");
  await expect.poll(() => reply.innerText()).toMatch(/我先查一下[^]*调用 weather[^]*步骤/);
  // The fence sits inside a list item, so its three spaces of indentation belong to the list and
  // must not show up in the code.
  await expect.poll(() => reply.locator("pre").allInnerTexts()).toEqual(["npm test\n"]);
  await page.reload();
  await expect.poll(() => reply.innerText()).toMatch(/我先查一下[^]*调用 weather[^]*步骤/);

  provider.play({ refusal: { status: 400, message: "不行" } });
  await ask(page, "再问");
  await reply.getByRole("alert").waitFor();
  // Read once, without polling, which is only meaningful because the alert has already appeared.
  expect(await reply.getByText("生成失败").count()).toBe(0);
});

test("a question that has left the view stays within reach", async ({ openConversation }) => {
  const { page } = await openConversation("长");
  const banner = page.getByRole("button", { name: "回到这条用户消息" });
  await banner.filter({ hasText: "第二问" }).click();
  await banner.waitFor({ state: "detached" });
  await expect.poll(() => messagesOf(page, "user").last().evaluate(distanceFromTop)).toBe(24);
  await page.getByRole("group", { name: "对话内容" }).press("PageUp");
  await banner.filter({ hasText: "第一问" }).waitFor();
});

/**
 * `evaluate` sends the function's source to the browser, so it may use its argument and browser
 * globals but nothing from this module.
 */
const distanceFromTop = (row: Element) =>
  Math.round(row.getBoundingClientRect().top - row.closest(".riziro-scroll-region")!.getBoundingClientRect().top);

test("a picture in a reply shows at once when it is there, and is fetched only on a click", async ({
  openConversation,
}) => {
  const { page } = await openConversation("图");
  expect(await page.getByRole("img", { name: "近" }).getAttribute("src")).toContain(large);
  expect(asked).toEqual([]);
  await page.getByRole("button", { name: `${origin}/a.png?x=1` }).click();
  expect(await page.getByRole("img", { name: "远" }).getAttribute("src")).toBe(`data:image/png;base64,${png}`);
  await page.getByRole("button", { name: `${origin}/page` }).click();
  await page.getByText("这个地址不是图片").waitFor();
  // The exact list also proves that each address was requested once and that the query string was
  // kept.
  expect(asked).toEqual(["/a.png?x=1", "/page"]);
});
