import { expect } from "vitest";
import { atHome, connect, pair } from "../tools/phone";
import { scan } from "../tools/phone/scan";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("a person lets their phone in by a code, and sends it away again", async ({ startAgent }) => {
  const { page } = await startAgent({ environment: { RIZIRO_REMOTE_HOST: "127.0.0.1" } });
  await openSettings(page, "远程连接");
  await page.getByRole("switch", { name: "允许手机连接这台电脑" }).click();
  const picture = page.getByRole("img", { name: "Kelvo 一次性配对二维码" });
  await picture.waitFor();
  await page.getByText(/配对码 \d+ 秒后过期/).waitFor();
  const code = scan((await picture.getAttribute("src"))!);
  const phone = await connect(await pair(code, atHome(code), "我的手机"), atHome(code));
  expect((await phone.command<{ channels: object[] }>("list_channels")).channels).toHaveLength(1);

  await page.getByRole("button", { name: "撤销 我的手机 的配对" }).click();
  await page.getByRole("button", { name: "撤销配对" }).click();
  await page.getByText("暂无配对设备").waitFor();
  expect(await phone.ended()).toBe("4001 unauthorized");
});
