/** The official command-line tool: whether it is there, who is logged in, and how it gets there. */
import { isRecord, parseJson } from "@riziro/shared";
import { findProgram, runProcess, type Environment } from "@riziro/desktop/processes";
import type { ConnectionTestResult, LarkCliStatus, LarkLoginStart } from "@riziro/shared/messages";
import { createLogin } from "./login";
import type { LarkPorts } from "./ports";
import { addressesIn, cleaned, parseLarkAuthStatus, versionIn } from "./printed";

const COMMAND = "lark-cli";
/**
 * Limit for the short questions: npm's prefix, the version, the login status and the
 * configuration. Installing and logging in get five minutes each.
 */
const PROBE_MS = 15_000;
const INSTALL_MS = 300_000;
const LOGIN_MS = 300_000;
const NEEDS_APP = "Open the configuration URL to create the Lark app first";

export function createLarkCli({ programEnvironment, windows, homeDir: cwd }: LarkPorts) {
  // One login flow is shared by startLogin and cancelLogin, which is how the second can reach what
  // the first began.
  const login = createLogin({
    timeLimitMs: LOGIN_MS,
    tell: (event) => windows.sendToAll("lark:login-event", event),
    // The first address in the output is the one to open.
    addressIn: (output) => addressesIn(output)[0],
    texts: {
      running: "Login flow already running",
      started: "Login flow started",
      address: "Open the authorization URL to finish Lark login",
      completed: "Lark login completed",
      failed: "Lark login did not complete",
      notStarted: "Failed to start login",
      tooLate: "Lark login timed out",
    },
  });

  /** Where npm puts programs need not be among the places that the shell searches. */
  async function findCommand(env: Environment): Promise<string | undefined> {
    // npm is looked for only if the command itself is not on the search path; without either, the
    // result is undefined.
    const found = findProgram(COMMAND, env);
    const npm = found ? undefined : findProgram("npm", env);
    if (!npm) return found;
    const { stdout } = await runProcess(npm, ["prefix", "--global"], { env, cwd, timeoutMs: PROBE_MS });
    const prefix = stdout.trim();
    // On Windows npm puts global programs into the prefix folder itself, elsewhere into its bin:
    // "/usr/local" gives "/usr/local/bin".
    const folder = process.platform === "win32" ? prefix : `${prefix}/bin`;
    // An empty prefix must not be searched, for the folder would then be "/bin". The search is
    // limited to npm's folder, as the usual places have already been tried.
    return prefix ? findProgram(COMMAND, { PATH: folder }) : undefined;
  }

  return {
    cancelLogin: login.cancel,

    async status(): Promise<LarkCliStatus> {
      const env = await programEnvironment();
      const path = (await findCommand(env)) ?? null;
      // Worked out even if the command exists, because every answer below reports it.
      const canInstall = findProgram("npm", env) !== undefined;
      if (!path) return { available: false, version: null, path, canInstall, auth: null };
      const place = { env, cwd, timeoutMs: PROBE_MS };
      const { stdout, stderr, exitCode } = await runProcess(path, ["--version"], place);
      // The version may be printed on either stream. A program that fails or prints none counts as
      // unavailable, though its path is still reported.
      const version = exitCode === 0 ? versionIn(`${stdout}\n${stderr}`) : null;
      if (!version) return { available: false, version, path, canInstall, auth: null };
      const said = await runProcess(path, ["auth", "status"], place);
      // Standard error is read only if standard output is blank, and a run without an exit code is
      // treated as failed with 1.
      const auth = parseLarkAuthStatus(said.stdout.trim() || said.stderr, said.exitCode ?? 1);
      return { available: true, version, path, canInstall, auth };
    },

    async install(): Promise<ConnectionTestResult> {
      const env = await programEnvironment();
      const npm = findProgram("npm", env);
      if (!npm) return { success: false, message: "npm unavailable; install Node.js first" };
      const args = ["install", "--global", "@larksuite/cli@latest"];
      const { exitCode, stdout, stderr } = await runProcess(npm, args, { env, cwd, timeoutMs: INSTALL_MS });
      if (exitCode === 0) return { success: true, message: "Official Lark CLI installed" };
      // Standard error goes first, so that the reason opens with the error and not with npm's
      // ordinary output.
      const reason = cleaned(`${stderr}\n${stdout}`);
      return {
        success: false,
        message: reason ? `Install failed: ${reason}` : "Official Lark CLI installation failed",
      };
    },

    async startLogin(): Promise<LarkLoginStart> {
      const env = await programEnvironment();
      // The search runs anew each time, so a command installed a moment ago is found even if npm's
      // folder is not on the search path.
      const command = await findCommand(env);
      if (!command) return { started: false, message: "Lark CLI unavailable; install it first" };
      return login.start(async () => {
        const program = { command, env, cwd };
        const logIn = { ...program, args: ["auth", "login", "--recommend"] };
        // This asks whether an app is set up. Output that does not parse to a record with a
        // non-empty appId counts as no app.
        const shown = await runProcess(command, ["config", "show"], { env, cwd, timeoutMs: PROBE_MS });
        const config = parseJson(shown.stdout);
        // The Lark CLI speaks for an app of the person's own, which they get made in their browser.
        const hasApp = isRecord(config) && typeof config.appId === "string" && config.appId !== "";
        // Without an app there are two steps, and their order matters: the configuration creates
        // the app that the login then needs. With one, the login alone is enough.
        return hasApp ? logIn : [{ ...program, args: ["config", "init", "--new"], about: NEEDS_APP }, logIn];
      });
    },
  };
}
