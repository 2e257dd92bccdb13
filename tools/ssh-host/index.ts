/** This machine as a host that is reached over SSH, with a home and keys of its own. Needs Debian's `openssh-server`. */
import { spawn } from "node:child_process";
import { chmodSync, copyFileSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import path from "node:path";
import { runProcess } from "@riziro/desktop/processes";
import { freePort } from "../testing/loopback-server";

const SSHD = "/usr/sbin/sshd";
/**
 * Root is needed as well as the program: the start below creates `/run/sshd`.
 */
export const hasSshServer = (): boolean => existsSync(SSHD) && userInfo().uid === 0;

interface TestSshHost {
  /** As the person's settings call it. */
  name: string;
  /** Its home. */
  home: string;
  /** With this PATH, `ssh` knows the host by its name, and keeps the keys of hosts in `folder`. */
  path: string;
  close(): Promise<void>;
}

/**
 * Wants a folder without earlier keys or a `bin` in it: `mkdirSync(bin)` throws if that exists.
 * The keys and the port come first, since the settings of both server and client name them.
 */
export async function startSshHost(folder: string, programs = process.env.PATH): Promise<TestSshHost> {
  const at = (name: string) => path.join(folder, name);
  const home = at("home");
  mkdirSync(home, { recursive: true });
  // One pair proves the host to the client, the other the person to the host.
  for (const key of ["host-key", "person-key"]) {
    await runProcess("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", at(key)]);
  }
  copyFileSync(at("person-key.pub"), at("authorized-keys"));
  chmodSync(at("authorized-keys"), 0o600);
  const port = await freePort();
  // `SetEnv` gives sessions the home made above instead of the user's real one. Root may log in by
  // key, as the client below uses the name of the current user. `StrictModes no` spares the folder
  // the check of owners and modes.
  writeFileSync(
    at("sshd-config"),
    [
      `Port ${port}`,
      "ListenAddress 127.0.0.1",
      `HostKey ${at("host-key")}`,
      `AuthorizedKeysFile ${at("authorized-keys")}`,
      `PidFile ${at("sshd.pid")}`,
      "PasswordAuthentication no",
      "PermitRootLogin prohibit-password",
      "StrictModes no",
      "UsePAM no",
      `SetEnv HOME=${home}`,
    ].join("\n"),
  );
  // sshd refuses to start without this directory.
  mkdirSync("/run/sshd", { recursive: true });
  // `-D` keeps sshd in the foreground, so that `kill` and `exit` concern the server itself. `-e`
  // sends its log to stderr, which is read next.
  const server = spawn(SSHD, ["-D", "-e", "-f", at("sshd-config")], { stdio: ["ignore", "ignore", "pipe"] });
  // Settles once: an exit before the "listening" line rejects, while the exit caused by `close`
  // changes nothing any more.
  await new Promise<void>((resolve, reject) => {
    server.once("exit", () => reject(new Error("sshd did not start")));
    server.stderr.on("data", (text: Buffer) => text.toString().includes("listening") && resolve());
  });

  writeFileSync(
    at("ssh-config"),
    [
      "Host build",
      "  HostName 127.0.0.1",
      `  Port ${port}`,
      `  User ${userInfo().username}`,
      `  IdentityFile ${at("person-key")}`,
      "  IdentitiesOnly yes",
      `  UserKnownHostsFile ${at("known-hosts")}`,
    ].join("\n"),
  );
  const bin = at("bin");
  mkdirSync(bin);
  // Names the real program by its full path, because a plain `ssh` would find this script again
  // through PATH. With `-F`, the user's own settings are not read.
  writeFileSync(path.join(bin, "ssh"), `#!/bin/sh\nexec /usr/bin/ssh -F ${at("ssh-config")} "$@"\n`, { mode: 0o755 });
  return {
    name: "build",
    home,
    path: [bin, programs].join(path.delimiter),
    close: () =>
      new Promise((resolve) => {
        // Listens before killing, so that the exit cannot be missed.
        server.once("exit", () => resolve());
        server.kill();
      }),
  };
}
