/*
 * Starts a real headless browser on a fresh profile and compares the rights of an app page with
 * those of two frames in it. Each frame posts its list to the page, which writes all three lists
 * as one console message for the test to read.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { findBrowser, startChromiumDesktop } from "./index";

let profileDirectory: string;
// HOME points into the same temporary folder, so whatever finds the home directory through it
// leaves the user's own alone.
beforeEach(async () => {
  profileDirectory = await mkdtemp(path.join(tmpdir(), "riziro-profile-"));
  vi.stubEnv("HOME", profileDirectory);
});
// The retries help when files are still busy or appear while the folder is being emptied.
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(profileDirectory, { recursive: true, maxRetries: 5 });
});

const wanted = ["notifications", "microphone", "clipboard-read", "clipboard-write"];
const unwanted = ["camera", "geolocation"];
/**
 * Evaluated in the page and in the frames alike. A right that is not granted becomes an empty
 * array, which `flat` drops, so the result keeps the order of the names.
 */
const readRights = `Promise.all(${JSON.stringify([...wanted, ...unwanted])}.map(async (name) =>
  (await navigator.permissions.query({ name })).state === "granted" ? name : []
)).then((granted) => [...granted.flat(), "Notification: " + Notification.permission])`;

test("our pages have the rights of a desktop program, and frames with an origin of their own have none", async () => {
  const desktop = await startChromiumDesktop({
    profileDirectory,
    browserPath: findBrowser().path!,
    isHeadless: true,
  });
  const headers = {
    "content-type": "text/html; charset=utf-8",
    "content-security-policy": "script-src 'unsafe-inline'",
  };
  const html = (body: string) => ({ status: 200, headers, body });
  const frame = desktop.schemes.addressOf("riziro-visualization", "frame.html", "one");
  desktop.schemes.serve("riziro-visualization", () =>
    html(`<script>${readRights}.then((rights) => parent.postMessage(rights, "*"))</script>`),
  );
  // `push` returns the new length, so the page speaks once, after the second frame. Either frame
  // may be first, since both lists must be equal.
  desktop.schemes.serve("app", () =>
    html(`<iframe src="${frame}"></iframe><iframe sandbox="allow-scripts" src="${frame}"></iframe><script>
      const ofFrames = [];
      addEventListener("message", async ({ data }) => {
        if (ofFrames.push(data) === 2) console.warn(JSON.stringify([await ${readRights}, ...ofFrames]));
      });
    </script>`),
  );
  const window = await desktop.windows.open({ address: desktop.schemes.addressOf("app", "index.html") });
  // The first console message is taken for the result, so the page may write nothing before it.
  const said = await new Promise<string>((resolve) => window.on("console", ({ text }) => resolve(text)));
  // Waits for the end, so that the profile is not removed under a running browser.
  await new Promise<void>((resolve) => {
    desktop.application.onEnded(resolve);
    desktop.application.quit();
  });
  const none = ["Notification: denied"];
  expect(JSON.parse(said)).toEqual([[...wanted, "Notification: granted"], none, none]);
});
