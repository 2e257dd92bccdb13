import { chmod, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { startBrowser } from "./browser-process";
import { findBrowser } from "./find-browser.mjs";

test.skipIf(process.platform === "win32")(
  "a browser that starts itself anew after its update is started once more, with our pipe",
  async () => {
    const folder = await mkdtemp(path.join(tmpdir(), "riziro-updated-"));
    onTestFinished(() => removeFolder(folder));
    const program = path.join(folder, "browser");
    const anew = `: > "$0.updated"; "${findBrowser().path}" "$@" 3<&- 4>&- & sleep 2; exit 0`;
    await writeFile(program, `#!/bin/sh\n[ -e "$0.updated" ] || { ${anew}; }\nexec "${findBrowser().path}" "$@"\n`);
    await chmod(program, 0o755);
    const profileDirectory = path.join(folder, "profile");
    const browser = await startBrowser(program, { profileDirectory, proxyAddress: "127.0.0.1:9", isHeadless: true });
    expect(await browser.pipe.send("Browser.getVersion")).toHaveProperty("product");
    await browser.end();
  },
);
