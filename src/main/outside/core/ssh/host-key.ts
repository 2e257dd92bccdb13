/** The key by which a host is known. A new one is shown to the person, and a changed one is refused. */
import { appendFile, mkdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { inTemporaryFolder } from "@riziro/desktop/files";
import { runProcess } from "@riziro/desktop/processes";

const PATIENCE_MS = 20_000;

/** What `ssh` says of a host that it has never met. */
export const isUnknownHost = (complaint: string): boolean =>
  complaint.includes("Host key verification failed") && !complaint.includes("HAS CHANGED");

interface HostKey {
  /** As people compare it. */
  fingerprint: string;
  /** From now on this host is known. */
  accept(): Promise<void>;
}

/** Goes the person's own way to the host, and only as far as its key. */
export const readHostKey = (host: string): Promise<HostKey> =>
  inTemporaryFolder("host-key", async (folder) => {
    const seen = join(folder, "known_hosts");
    const options = [
      "BatchMode=yes",
      "ConnectTimeout=10",
      "StrictHostKeyChecking=accept-new",
      `UserKnownHostsFile=${seen}`,
      "PreferredAuthentications=none",
    ].flatMap((option) => ["-o", option]);
    await runProcess("ssh", [...options, host, "true"], { timeoutMs: PATIENCE_MS });
    const lines = await readFile(seen, "utf8").catch(() => "");
    const { stdout } = await runProcess("ssh-keygen", ["-lf", seen], { timeoutMs: PATIENCE_MS });
    const fingerprint = /SHA256:\S+/.exec(stdout)?.[0];
    if (!fingerprint) throw new Error(`无法读取 ${host} 的主机密钥`);
    return {
      fingerprint,
      async accept() {
        const file = await knownHostsOf(host);
        await mkdir(dirname(file), { recursive: true, mode: 0o700 });
        await appendFile(file, lines, { mode: 0o600 });
      },
    };
  });

/** Where the person's settings say that `ssh` looks. */
async function knownHostsOf(host: string): Promise<string> {
  const { stdout } = await runProcess("ssh", ["-G", host], { timeoutMs: PATIENCE_MS });
  const [, first = "~/.ssh/known_hosts"] = /^userknownhostsfile (\S+)/m.exec(stdout) ?? [];
  return first.replace(/^~(?=\/)/, homedir());
}
