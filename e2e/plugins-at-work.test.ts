import { expect, onTestFinished } from "vitest";
import { askAgent, bannerOf, reply } from "./frame/agent";
import { lastAsked } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { test } from "./frame/test";

const ID = "com.example.weather";
const folder = `.riziro/plugins/${ID}`;

test("an agent uses the tool of a plugin, whose page runs it where nobody sees it", async ({ startAgent }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const tool = { id: "forecast", title: "查询天气", description: "某地明天的天气", pageId: "main" };
  const manifest = {
    ...{ schemaVersion: 1, id: ID, name: "天气", version: "1.0.0", permissions: ["agent.tools"] },
    contributes: {
      pages: [{ id: "main", title: "天气", entry: "index.html" }],
      tools: [{ ...tool, parameters: { city: { type: "string", required: true } } }],
    },
  };
  const { page, provider } = await startAgent({
    environment: picker.environment,
    permissionMode: "auto",
    homeFiles: {
      [`${folder}/plugin.json`]: JSON.stringify(manifest),
      [`${folder}/index.html`]: `<!doctype html><script type="module" src="tools.js"></script>`,
      [`${folder}/tools.js`]: `const { surface } = await riziro.getContext();
        await riziro.tools.register("forecast", async ({ city }) => ({ city, weather: "有雨", surface }));`,
    },
  });
  await page.evaluate((id) => window.desktopAPI.setPluginEnabled(id, true), ID);
  picker.answerNext("允许");
  expect(await page.evaluate((id) => window.desktopAPI.authorizePlugin(id), ID)).toBe(true);

  provider.play(reply({ say: "好" }));
  await askAgent(page, "准备工具，写一份说明");
  const [name] = /mcp__plugin-[0-9a-f]{16}__forecast/.exec(lastAsked(provider))!;
  provider.play(reply({ call: name, with: { city: "上海" } }), reply({ say: "带伞" }));
  const asked = askAgent(page, "明天上海天气如何");
  await bannerOf(page).getByText("天气 · 查询天气").first().waitFor();
  await bannerOf(page).getByRole("button", { name: "允许", exact: true }).click();
  await asked;
  expect(lastAsked(provider)).toMatch(/上海.{1,10}weather.{1,10}有雨.{1,10}surface.{1,10}tool/);
  await page.getByText("带伞").waitFor();
});
