/*
 * Plays both ends of a pairing: the desktop is worked through its settings page, while the phone
 * is a client run by the test. The client reads the code from the picture on the page, pairs with
 * it, and connects with what pairing returned. One test goes the way used at home and ends by
 * revoking the phone; the other goes through a server and the port entered for it.
 */
import { expect, onTestFinished } from "vitest";
import { atHome, connect, fromElsewhere, pair } from "../tools/phone";
import { scan } from "../tools/phone/scan";
import { freePort } from "../tools/testing/loopback-server";
import { startTunnelReleases } from "../tools/tunnel-service";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("a person lets their phone in by a code, and sends it away again", async ({ startAgent }) => {
  const { page } = await startAgent({ environment: { RIZIRO_REMOTE_HOST: "127.0.0.1" } });
  await openSettings(page, "远程连接");
  await page.getByRole("switch", { name: "允许手机连接这台电脑" }).click();
  const picture = page.getByRole("img", { name: "Kelvo 一次性配对二维码" });
  await picture.waitFor();
  await page.getByText(/配对码 \d+ 秒后过期/).waitFor();
  const code = scan((await picture.getAttribute("src"))!);
  const known = await pair(code, atHome(code), "我的手机");
  const phone = await connect(known, atHome(code));
  // A command that gets its answer shows that the phone was let in before the pairing is revoked.
  expect((await phone.command<{ channels: object[] }>("list_channels")).channels).toHaveLength(1);

  await page.getByRole("button", { name: "撤销 我的手机 的配对" }).click();
  await page.getByRole("button", { name: "撤销配对" }).click();
  await page.getByText("暂无配对设备").waitFor();
  // Revoking cuts the open connection, and the same credentials are then refused for a new one.
  expect(await phone.ended()).toBe("4001 unauthorized");
  await expect(connect(known, atHome(code))).rejects.toThrow("authentication failed");
  await page.getByText("它没有有效的授权，请重新扫码配对。").waitFor();
});

test.skipIf(process.platform !== "linux")(
  "a phone finds its way over the person's own server",
  async ({ startAgent }) => {
    const releases = await startTunnelReleases("0.71.0");
    // Registered before the app starts, so the release server is closed even if a later step
    // fails.
    onTestFinished(releases.close);
    const { page } = await startAgent({
      environment: { RIZIRO_REMOTE_HOST: "127.0.0.1", RIZIRO_ADDRESSES: releases.addresses },
    });
    await openSettings(page, "远程连接");
    await page.getByRole("switch", { name: "允许手机连接这台电脑" }).click();
    const picture = page.getByRole("img", { name: "Kelvo 一次性配对二维码" });
    await picture.waitFor();

    await page.getByRole("button", { name: "在外面也能连接" }).click();
    await page.getByLabel("服务器地址").fill("127.0.0.1");
    await page.getByRole("button", { name: "高级" }).click();
    const port = await freePort();
    await page.getByLabel("手机端口").fill(String(port));
    await page.getByRole("button", { name: "准备" }).click();
    await page.getByText("已准备好").waitFor();
    await page.getByRole("button", { name: "开始连接" }).click();
    await page.getByText("已接通").waitFor();

    // The code on show has become worthless, and another one takes its place.
    const code = await until("a code with the new way", async () => {
      // The picture may be missing while codes change. The short timeout and the catch turn that
      // into null, and until asks again.
      const shown = await picture.getAttribute("src", { timeout: 1000 }).catch(() => null);
      const read = shown && scan(shown);
      // A code without p does not know the new way yet, so it counts as not there.
      return read && read.p ? read : undefined;
    });
    expect(code.p).toBe(`127.0.0.1:${port}`);
    const phone = await connect(await pair(code, fromElsewhere(code)), fromElsewhere(code));
    expect((await phone.command<{ sessions: object[] }>("list_sessions")).sessions).toHaveLength(1);
    phone.leave();
  },
);
