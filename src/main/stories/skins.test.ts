/*
 * Lets an agent make a skin twice through scripted tool calls, first with a picture it may not
 * read and then with one from its working folder. The refusal goes back to the model as the tool's
 * result, and the same turn carries on to the second call. After the turn the skin is checked on
 * disk, in the settings event to the page and in the CSS handed out.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { expect, onTestFinished, test } from "vitest";
import { startAgentHost } from "./test-agent-host";

const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");

// Agents of a Core have no say in how the windows look here.
test.skipIf(process.env.ON_CORE).each<AgentRuntime>(["pi", "claude"])(
  "an agent on %s makes a skin of a picture that it may read",
  async (runtime) => {
    const host = await startAgentHost(runtime);
    onTestFinished(host.end);
    writeFileSync(join(host.cwd, "My Photo.png"), PNG);
    const skin = { id: "harbour", name: "港湾", tone: "dark" };
    // The address uses the name under which the picture is stored: "My Photo.png" becomes
    // "my-photo.png".
    const skinCss = `:root { --primary: 200 60% 40%; background: url("assets/my-photo.png") center / cover; }`;
    host.provider.play(
      { steps: [{ call: "create_skin", with: { ...skin, skinCss, wallpaperPath: process.execPath } }] },
      { steps: [{ call: "create_skin", with: { ...skin, skinCss, wallpaperPath: "My Photo.png" } }] },
      { steps: [{ say: "好了" }] },
    );
    await host.turn("用这张照片做一个皮肤");

    expect(host.asked().join()).toContain("图片路径不在当前会话或用户已授权目录内");
    const folder = join(host.layout.skinsDir, "harbour");
    expect(readFileSync(join(folder, "assets/my-photo.png"))).toEqual(PNG);
    expect(existsSync(join(folder, "preview.png"))).toBe(true);
    expect(host.page.received("settings:theme-settings-changed").at(-1)![0]).toMatchObject({
      themeMode: "special",
      themeStyle: "harbour",
    });
    expect(await host.page.call("skins:get-css", "harbour")).toContain("--primary: 200 60% 40%");
  },
);
