/*
 * A loopback server takes the place of both the release source and the makers' service. It answers
 * GET with a release, and it notes what is posted and refuses the first attempt, so one run covers
 * the notice of a new version, a failed message and its repetition.
 */
import { expect, onTestFinished } from "vitest";
import { addressesFile } from "../tools/testing/addresses-file";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("from its sources Riziro tells of a new release, and a word to the makers arrives", async ({ startRiziro }) => {
  const heard: unknown[] = [];
  const { url, close } = await startLoopbackServer((request, response) => {
    let body = "";
    request.on("data", (piece) => (body += String(piece)));
    request.on("end", () => {
      if (request.method === "GET") {
        const release = { tag_name: "v7.0.0", body: "日历有**农历**了", html_url: "https://riziro.test/7" };
        return response.end(JSON.stringify(release));
      }
      heard.push([request.url, JSON.parse(body)]);
      // The length is read after the push: the first message finds 1 and gets 503, the second
      // finds 2 and gets 200.
      response.writeHead(heard.length === 1 ? 503 : 200).end(JSON.stringify({ error: "服务正在维护" }));
    });
  });
  onTestFinished(close);
  // Both addresses lead to the same server, which tells the two uses apart by the request method
  // alone.
  const addresses = { repository: { api: url, owner: "riziro", name: "riziro" }, service: url };

  const riziro = await startRiziro({
    environment: { RIZIRO_ADDRESSES: addressesFile(addresses) },
  });
  const page = await riziro.mainWindow();
  await openSettings(page, "关于");
  await page.getByText("新版本 v7.0.0 可用，请手动下载").waitFor();
  await page.getByRole("button", { name: "更新日志" }).click();
  await page.getByText("日历有农历了").waitFor();

  await page.getByRole("textbox", { name: "意见内容" }).fill("  谢谢  ");
  await page.getByRole("button", { name: "提交反馈" }).click();
  await page.getByText("服务正在维护 输入内容已保留，可重试提交。").waitFor();
  await page.getByRole("button", { name: "提交反馈" }).click();
  await page.getByText("感谢你的反馈！").waitFor();
  const word = ["/v1/feedback", { content: "谢谢", category: "general", pageUrl: "riziro://settings/about" }];
  // The spaces around 谢谢 are gone, and the second attempt sends the same word, because the failure
  // has left the input in place.
  expect(heard).toEqual([word, word]);
});
