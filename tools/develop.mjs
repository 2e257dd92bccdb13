/**
 * Riziro as its developers run it: pages follow every edit, and the host starts anew when its sources change. It has
 * a configuration root of its own, so it can run beside the one that they work with.
 */
import { spawn } from "node:child_process";
import { createServer } from "node:net";
import { removeNpmFrom } from "./host-environment.mjs";
import { prepareToDevelop } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

// The tools below are imported dynamically so that this preparation comes first.
await prepareToDevelop();
const { context } = await import("esbuild");
const { bundlesBesideHost, hostBundle } = await import("./build/bundles.mjs");
const { copyShippedFolders } = await import("./build/shipped-folders.mjs");
await copyShippedFolders("dist/development");

// Set on `process.env` rather than in a local variable, so that both the page server's
// configuration in this process and the host, which gets a copy, can read it. A port the caller
// has chosen is kept.
process.env.RIZIRO_PAGE_SERVER_PORT ??= String(await freePort());
const { createServer: createPageServer } = await import("vite");
const pageServer = await createPageServer({ configFile: `${projectFolder}/vite.config.ts`, logLevel: "warn" });
await pageServer.listen();

const hostFile = "dist/development/main/index.js";
/** @type {import("node:child_process").ChildProcess | undefined} */
let host;
/**
 * Tells the exit handler that the host was stopped in order to start again, and not by the person
 * or by a crash.
 */
let startsAgain = false;

function startHost() {
  const environment = removeNpmFrom({ ...process.env, RIZIRO_DEV: "1" });
  host = spawn(process.execPath, [hostFile, ...process.argv.slice(2)], {
    cwd: projectFolder,
    env: environment,
    stdio: "inherit",
  });
  // An end has three meanings here. After a requested stop a new host starts; code 0 ends this
  // tool as well; anything else is reported while the watchers go on, so the next good build
  // starts a host again.
  host.once("exit", (code, signal) => {
    host = undefined;
    if (startsAgain) {
      startsAgain = false;
      startHost();
    } else if (code === 0) {
      process.exit(0);
    } else {
      console.error(`Riziro 意外结束（${signal ?? code}）。修改代码后会重新启动，按 Ctrl+C 退出。`);
    }
  });
}

/**
 * With a host running, this only asks it to stop, and its exit handler starts the next one, so two
 * hosts do not overlap. Several builds that finish during the stop set the same flag and lead to
 * one start.
 */
function restartHost() {
  if (!host) return startHost();
  startsAgain = true;
  host.kill("SIGTERM");
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
  process.on(signal, () => {
    // Cleared first, or a restart under way would bring up a new host after the signal.
    startsAgain = false;
    if (host) host.kill(signal);
    else process.exit(0);
  });
}

const bundles = [hostBundle({ outputFile: hostFile }), ...bundlesBesideHost("dist/development")];
/**
 * Counts the bundles that have not yet been built without errors. With three of them it goes 3, 2,
 * 1, 0, and the host first starts at 0, when all its files exist; after that each good rebuild
 * restarts it.
 */
let waitingFor = bundles.length;
for (const bundle of bundles) {
  let isFirst = true;
  const restart = {
    name: "restart-host",
    setup: (build) =>
      build.onEnd(({ errors }) => {
        // A failed build neither counts as the bundle's first nor restarts anything, so a running
        // host stays up until the error is mended.
        if (errors.length > 0) return;
        if (isFirst) waitingFor--;
        isFirst = false;
        if (waitingFor === 0) restartHost();
      }),
  };
  const watched = await context({ ...bundle, plugins: [restart] });
  await watched.watch();
}

/**
 * Listening on port 0 lets the system pick a free port. The promise resolves only after the server
 * has closed, so the port can be taken by the page server.
 */
function freePort() {
  return new Promise((resolve, reject) => {
    const server = createServer().once("error", reject);
    server.listen(0, "127.0.0.1", () => {
      const { port } = server.address();
      server.close(() => resolve(port));
    });
  });
}
