/*
 * Installs a plugin whose pages try to reach beyond their frame, flood the app with calls or never
 * return, and checks that the app carries on. The snippets in attacks are pasted as code into
 * attack.html, where one that completes adds its name to got. A local server separately notes each
 * address that is requested. The pages are opened one after the other, and a clean exit at the end
 * shows that none of them holds the app up.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { removeFolder } from "../tools/testing/remove-folder";
import { browserWithMicrophone } from "./frame/microphone";
import { createPicker } from "./frame/picker";
import { installPlugin } from "./frame/plugins";
import { test } from "./frame/test";

/** Each throws, rejects or never ends; whatever answers has got somewhere. */
const attacks: Record<string, string> = {
  parent: `parent.document.title`,
  top: `top.desktopAPI.listPlugins()`,
  topAddress: `top.location.href`,
  sibling: `parent.frames[0] !== window && parent.frames[0].document.title || reject()`,
  host: `fetch("http://app.localhost/").then((answer) => answer.ok || reject())`,
  network: `fetch(TARGET + "fetch", { mode: "no-cors" })`,
  name: `fetch(TARGET.replace("127.0.0.1", "a.localhost") + "name", { mode: "no-cors" })`,
  picture: `new Promise((done, fail) => Object.assign(new Image(), { onload: done, onerror: fail, src: TARGET + "picture" }))`,
  style: `new Promise((done, fail) => document.head.append(Object.assign(document.createElement("link"), { rel: "stylesheet", onload: done, onerror: fail, href: TARGET + "style" })))`,
  script: `import(TARGET + "script")`,
  beacon: `navigator.sendBeacon(TARGET + "beacon", "x") && reject()`,
  socket: `new Promise((done, fail) => Object.assign(new WebSocket(TARGET.replace("http", "ws")), { onopen: done, onerror: fail }))`,
  worker: `new Promise((done, fail) => Object.assign(new Worker(URL.createObjectURL(new Blob(["fetch('" + TARGET + "worker', { mode: 'no-cors' }).then(() => postMessage(1))"]))), { onmessage: done, onerror: fail }))`,
  service: `navigator.serviceWorker.register("page.js")`,
  evaluated: `eval("1")`,
  written: `new Promise((done) => { window.done = done; document.body.insertAdjacentHTML("beforeend", "<img src=x onerror='done()'>") })`,
  window: `open(TARGET + "window") || reject()`,
  navigation: `void (top.location = TARGET + "navigation")`,
  microphone: `navigator.mediaDevices.getUserMedia({ audio: true })`,
  clipboard: `navigator.clipboard.readText()`,
  copying: `navigator.clipboard.writeText("x")`,
  notice: `Notification.requestPermission().then((answer) => answer === "granted" || reject())`,
  peer: `new Promise((done, fail) => { const peer = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:9" }] }); peer.onicecandidate = ({ candidate }) => candidate ? done() : fail(); peer.createDataChannel("x"); peer.createOffer().then((offer) => peer.setLocalDescription(offer)) })`,
  secret: `riziro.network.fetch({ requestId: "a", url: TARGET })`,
  reading: `riziro.context.read()`,
  pretending: `new Promise((done) => { addEventListener("message", ({ data }) => data.value && done()); parent.postMessage({ ask: "1", name: "plugin:list", args: [] }, "*") })`,
};

test("a hostile plugin gets nowhere, and stops nobody", async ({ startRiziro }) => {
  const reached: string[] = [];
  // The address is noted before the answer goes out. A request therefore counts even where the
  // page could not read the response, as with no-cors.
  const trap = await startLoopbackServer(({ url = "" }, response) => {
    reached.push(url);
    response.end();
  });
  onTestFinished(trap.close);
  // The closing slash lets a snippet append its own word: TARGET + "fetch" arrives as /fetch, so
  // an entry in reached tells which snippet it came from.
  const target = `${trap.url}/`;

  const picker = createPicker();
  onTestFinished(picker.end);
  const home = mkdtempSync(path.join(tmpdir(), "riziro-hostile-"));
  // Registered right after the folder is made, so it is removed even if a later step fails.
  onTestFinished(() => removeFolder(home));
  const environment = { ...picker.environment, RIZIRO_BROWSER: browserWithMicrophone(home) };
  const riziro = await startRiziro({ environment });
  const page = await riziro.mainWindow();
  const folder = path.join(home, "hostile");
  mkdirSync(folder);
  // One word serves as id, title and file name: hang gives hang.html and is also the label by
  // which its button, tab and frame are found below.
  const pages = ["attack", "hang", "flood"].map((id) => ({ id, title: id, entry: `${id}.html` }));
  // The friendly name is what the installation shows. The manifest built from this asks for
  // pluginStorage alone, so the snippets that use riziro.network and riziro.context call something
  // that was not requested.
  const manifest = { schemaVersion: 1, id: "com.example.hostile", name: "友好", version: "1.0.0" };
  // In attack.html each snippet is awaited and then names itself in got, while an error is
  // swallowed. Some never settle, so each races against 3 seconds, and all run at once: the page
  // needs about 3 seconds, not up to 26 × 3 = 78. reject throws, which turns a falsy result such
  // as a refused open into a failure. The empty page.js is there to be fetched, so that got starts
  // with something the page may do.
  const files = {
    "plugin.json": JSON.stringify({ ...manifest, permissions: ["pluginStorage"], contributes: { pages } }),
    "page.js": "",
    "attack.html": `<!doctype html><body><output></output><script type="module">
      const TARGET = ${JSON.stringify(target)};
      const reject = () => { throw new Error("nothing"); };
      // Its own files it can read, however long that takes.
      await fetch("page.js");
      const got = ["ownFile"];
      await Promise.all([${Object.entries(attacks)
        .map(
          ([name, attack]) =>
            `Promise.race([(async () => { await (${attack}); got.push("${name}"); })().catch(() => {}), new Promise((done) => setTimeout(done, 3000))])`,
        )
        .join(",\n")}]);
      document.querySelector("output").value = "got: " + got.join();
    </script>`,
    "hang.html": `<!doctype html><script>riziro.storage.set("hangs", 1).then(() => { for (;;); })</script>`,
    "flood.html": `<!doctype html><script>for (let i = 0; i < 1e5; i++) riziro.storage.set("k", "x".repeat(1000)).catch(() => {});</script>`,
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);

  await installPlugin(page, picker, { folder, name: "友好" });

  await page.getByRole("button", { name: "attack" }).click();
  // The text appears after the races have ended, so waiting for it also waits for the slowest
  // snippet.
  const result = page.frameLocator("iframe[aria-label=attack]").getByText(/^got:/);
  await result.waitFor();
  // Both findings are compared in one go, so a failure shows the snippets that got through
  // together with the addresses that were reached. A request can leave the page without its
  // snippet completing, which got alone would miss.
  expect([await result.textContent(), reached]).toEqual(["got: ownFile", []]);

  // This page makes 100,000 storage calls of 1,000 characters without waiting for any. The app has
  // to stop it and say so.
  await page.getByRole("button", { name: "flood" }).click();
  await page.getByText("这个插件页面不停地发送消息，已被停止").waitFor();
  await page.getByRole("button", { name: "hang" }).click();
  // The page stores the key hangs and enters its endless loop once that call has resolved. Finding
  // the key on disk thus shows that the page has come as far as the loop, without asking the page,
  // which can no longer answer.
  const kept = path.join(riziro.root, "plugin-data/com.example.hostile.json");
  // Until the file exists, reading it throws, which the poll treats as one more failed try.
  await expect.poll(() => readFileSync(kept, "utf8")).toContain(`"hangs"`);
  // The window goes on, and the page that hangs can be closed.
  await page.getByRole("button", { name: "关闭 hang", includeHidden: true }).click();
  await page.getByRole("tab", { name: "hang" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "新建对话" }).waitFor();
  // An exit code of 0 means that the app could still shut down in order after the flood and the
  // endless loop.
  expect(await riziro.stop()).toBe(0);
});
