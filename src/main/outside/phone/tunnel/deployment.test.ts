/*
 * Runs the generated `deploy.sh` in a real shell, with a temporary folder in the place of the
 * server's root. Its paths under `/etc` and `/usr/local` are moved into that folder, and stubs
 * found first on `PATH` replace the programs that would download, install or restart something.
 * The script runs twice on the same folder, first over a foreign configuration and then over its
 * own output, so the order of the steps matters.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { deploymentFiles } from "./deployment";

/**
 * The quotes and the dollar sign in the token show that it passes both TOML's escaping and the
 * shell unchanged.
 */
const settings = {
  serverAddr: "203.0.113.7",
  serverPort: 7000,
  remotePort: 17340,
  authToken: 'mine "1" $HOME',
  publicMode: "pinned",
} as Parameters<typeof deploymentFiles>[0];
const material = { caCert: "ca", caKey: "ca", serverCert: "certificate", serverKey: "key" } as Parameters<
  typeof deploymentFiles
>[1];

test.skipIf(process.platform !== "linux")(
  "who has tunnels of their own on the server hears where their settings are",
  () => {
    const server = mkdtempSync(path.join(tmpdir(), "server-"));
    onTestFinished(() => removeFolder(server));
    const at = (name: string) => path.join(server, name);
    const archives = ["amd64", "arm64"].map((arch) => ({
      arch,
      name: "frp.tar.gz",
      url: "https://x/frp",
      sha256: "0",
    }));
    const script = deploymentFiles(settings, material, archives as never)["deploy.sh"]!;
    for (const folder of ["etc/frp", "etc/systemd/system", "usr/local/bin", "bin"])
      mkdirSync(at(folder), { recursive: true });
    // The server's programs are there, and do nothing.
    for (const program of ["curl", "sha256sum", "tar", "getent", "install", "chown", "systemctl"])
      writeFileSync(at(`bin/${program}`), "#!/bin/sh\n", { mode: 0o755 });
    // Printing 0 passes the root check, and succeeding for `id frp` keeps `useradd` from being
    // called.
    writeFileSync(at("bin/id"), "#!/bin/sh\necho 0\n", { mode: 0o755 });
    const deploy = () =>
      execFileSync("sh", ["-c", script.replaceAll(/(?<=[\s"])\/(?=etc|usr\/local)/g, `${server}/`)], {
        env: { PATH: `${at("bin")}:${process.env.PATH}` },
        encoding: "utf8",
      });

    writeFileSync(at("etc/frp/frps.toml"), "allowPorts = [{ single = 22 }]\n");
    const before = /原来的设置保存在 (\S+)。/.exec(deploy())![1]!;
    expect(readFileSync(before, "utf8")).toContain("single = 22");
    expect(readFileSync(at("etc/frp/frps.toml"), "utf8")).toContain('auth.token = "mine \\"1\\" $HOME"');
    // The second run finds the file that it would write, so it removes its copy and reports none.
    expect(deploy()).not.toContain("原来的设置");
  },
);
