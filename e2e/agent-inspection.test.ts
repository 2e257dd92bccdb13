import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { ModelProvider } from "../tools/model-provider";
import { pptxWith } from "../tools/sample-files/pptx";
import { askAgent, bash, reply } from "./frame/agent";
import { send } from "./frame/chat";
import { processesOf } from "./frame/processes";
import { test } from "./frame/test";
import { until } from "./frame/until";

/** Every picture that the model was sent, oldest first. */
function picturesFor({ requests }: ModelProvider): string[] {
  const pictures = requests.flatMap(({ body }) =>
    [...JSON.stringify(body).matchAll(/"media_type":"(image\/\w+)","data":"([^"]+)"/g)].map(
      ([, type, data]) => `data:${type};base64,${data}`,
    ),
  );
  return [...new Set(pictures)];
}

/** The colour in the middle of a picture, as "r,g,b" in steps that no compression moves. */
const colourOf = (page: Page, picture: string) =>
  page.evaluate(async (address) => {
    const image = new Image();
    image.src = address;
    await image.decode();
    const context = Object.assign(document.createElement("canvas"), { width: 1, height: 1 }).getContext("2d")!;
    context.drawImage(image, image.width / 2, image.height / 2, 1, 1, 0, 0, 1, 1);
    return [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)].map((part) => Math.round(part / 51)).join();
  }, picture);

test("an agent sees the page that it has made, and what became of it after a change", async ({ startAgent, skip }) => {
  skip(Boolean(process.env.ON_CORE), "the trial Core draws no pages");
  const { page, provider, riziro, cwd } = await startAgent({
    files: {
      "paint.js": "document.body.style.background = document.title; fetch('http://127.0.0.1:1').catch(() => {});",
    },
  });
  const write = (colour: string) => ({
    call: "Write",
    with: {
      file_path: path.join(cwd, "page.html"),
      content: `<!doctype html><meta charset="utf-8"><title>${colour}</title><h1>报告</h1><script src="paint.js"></script>`,
    },
  });
  const look = { call: "inspect_preview", with: { filePath: "page.html", mode: "visual" } };
  provider.play(reply(write("#ff0000")), reply(look), reply({ say: "是红色的" }));
  await askAgent(page, "做一个红色的网页");
  expect(await Promise.all(picturesFor(provider).map((picture) => colourOf(page, picture)))).toEqual(["5,0,0"]);

  // Whatever becomes of the browser that draws, the next look has a new one.
  const drawing = () => processesOf(riziro.home).filter(({ command }) => command.includes("riziro/background"));
  for (const { id } of drawing()) process.kill(id, "SIGKILL");
  provider.play(reply(write("#0000ff")), reply(look), reply({ say: "现在是蓝色的" }));
  await askAgent(page, "改成蓝色");
  expect(await colourOf(page, picturesFor(provider).at(-1)!)).toBe("0,0,5");

  await riziro.end();
  await until("nothing is left running", () => drawing().length === 0);
});

test("agent and person see the same deck, and both see what became of it", async ({ startAgent }) => {
  const { page, provider, sessionId, cwd } = await startAgent({ runtime: "claude" });
  const deckOf = (...colours: string[]) =>
    pptxWith(...colours.map((colour) => ({ colour, text: `季度汇报 ${colour}` })));
  writeFileSync(path.join(cwd, "first.pptx"), deckOf("ff0000", "00ff00"));
  writeFileSync(path.join(cwd, "second.pptx"), deckOf("0000ff"));
  writeFileSync(path.join(cwd, "third.pptx"), deckOf("ffff00", "00ffff"));
  const on = (tool: string) => ({ call: `mcp__agent-preview__${tool}`, with: { filePath: "deck.pptx" } });

  /** The deck comes in front of the conversation, unless the person has gone on to something else. */
  async function seen(order: string, draft: string, goOn = async () => {}): Promise<string[]> {
    const before = picturesFor(provider).length;
    provider.play(reply(bash(`sleep 2; cp ${draft} deck.pptx`)), reply(on("open_file_preview")));
    provider.play(reply(on("inspect_file_preview")), reply({ say: "看过了" }));
    await page.locator(`[data-tab-id="${sessionId}"]`).click();
    await send(page, order);
    await goOn();
    const slides = await until("the agent has seen it", () => {
      const pictures = picturesFor(provider).slice(before);
      return pictures.length > 0 && pictures;
    });
    return Promise.all(slides.map((slide) => colourOf(page, slide)));
  }
  expect(await seen("做一个演示文稿", "first.pptx")).toEqual(["5,0,0", "0,5,0"]);
  expect(await seen("改成一页蓝色的", "second.pptx")).toEqual(["0,0,5"]);
  const deck = page.getByRole("tab", { name: "deck.pptx" });
  await deck.waitFor();

  await deck.click({ button: "middle" });
  const calendar = page.locator("[data-riziro-navigation-item=planning-calendar]");
  expect(await seen("再来一份", "third.pptx", () => calendar.click())).toEqual(["5,5,0", "0,5,5"]);
  expect(await calendar.getAttribute("aria-pressed")).toBe("true");
});
