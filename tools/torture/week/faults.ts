/** What goes wrong in a week. Afterwards the program runs, and everything else is as it was. */
import { readFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { processesOf } from "../../../e2e/frame/processes";
import { until } from "../../../e2e/frame/until";
import type { Random } from "../../testing/random";
import type { Computer } from "./computer";
import type { Others } from "./others";

interface Surroundings {
  computer: Computer;
  others: Others;
  random: Random;
  /** People go on meanwhile. */
  work(ms: number): Promise<void>;
  quit(): Promise<void>;
}

export function createFaults({ computer, others, random, work, quit }: Surroundings) {
  const { disk, home } = computer;
  const { network } = others;

  /** The windows', and not the one that shows pages of the web. */
  const isBrowser = (command: string) =>
    `${command} `.includes(`--user-data-dir=${computer.riziro.root}/application/browser `) && !/--type=/.test(command);
  /** Of programs that the host has started and that somebody has to start again when they are gone. */
  const helpers = () =>
    processesOf(home).filter(
      ({ id, command }) => id !== computer.riziro.id && !isBrowser(command) && !/--type=renderer/.test(command),
    );
  function tellAll(signal: "SIGSTOP" | "SIGCONT"): void {
    for (const { id } of processesOf(home)) tell(id, signal);
  }
  const pidOfCore = () =>
    (JSON.parse(readFileSync(path.join(computer.riziro.root, "core-connection.json"), "utf8")) as { pid: number }).pid;

  return {
    主机被终止: async () => {
      await computer.riziro.kill();
      // Some start it again at once, others after a while.
      await wait(random.below(4000));
      await computer.start();
    },
    浏览器被终止: async () => {
      tell(processesOf(home).find(({ command }) => isBrowser(command))!.id, "SIGKILL");
      await computer.findWindowAgain();
    },
    窗口崩溃: async () => {
      const { page, riziro } = computer;
      const told = riziro.log().length;
      const session = await page.context().newCDPSession(page);
      session.send("Page.crash").catch(() => {}); // Nobody is left to answer.
      const isBack = /process-gone.*window\.page-ready/s;
      await until("the window's page is loaded anew", () => isBack.test(riziro.log().slice(told)));
      await computer.findWindowAgain(true);
    },
    其他进程被终止: async () => {
      for (let count = 0; count < 4; count++) {
        const running = helpers();
        if (running.length > 0) tell(random.pick(running).id, "SIGKILL");
        await work(1000);
      }
    },
    退出后再启动: async () => {
      await quit();
      await computer.start();
    },
    睡眠: async () => {
      tellAll("SIGSTOP");
      await wait(10_000 + random.below(20_000));
      tellAll("SIGCONT");
    },
    磁盘写满: async () => {
      disk.fill(computer.riziro.id, random.below(100_000));
      await work(6000);
      disk.makeRoom(computer.riziro.id);
    },
    网络断开: async () => {
      network.break();
      await work(5000);
      network.mend();
    },
    网络没有回应: async () => {
      network.silence();
      await work(8000);
      network.mend();
    },
    由内核接管: async () => {
      // The Core begins when nothing is at work.
      let refusal: string | undefined;
      await until("the Core begins", async () => {
        refusal = await computer.page.evaluate(startCore);
        return refusal === undefined;
      }).catch((error: Error) => Promise.reject(new Error(`${error.message}：${refusal}`)));
      await work(5000);
      const killed = pidOfCore();
      tell(killed, "SIGKILL");
      await until("the Core runs again", () => {
        try {
          return pidOfCore() !== killed;
        } catch {
          return false;
        }
      });
      await work(3000);
      await computer.page.evaluate(() => window.desktopAPI.endLocalCore());
    },
  };
}

/** In the page. Gives what is said against it. */
async function startCore(): Promise<string | undefined> {
  const api = window.desktopAPI;
  const sessions = await api.listAgentSessions(true);
  await Promise.all(
    sessions.map(async ({ id: sessionId }) => {
      await api.stopAgent(sessionId);
      const left = await api.listSessionProcesses({ sessionId });
      await Promise.all(left.map(({ pid, startTime }) => api.killProcess({ sessionId, pid, startTime })));
    }),
  );
  return api.startLocalCore().then(
    () => undefined,
    (error: Error) => error.message,
  );
}

function tell(id: number, signal: NodeJS.Signals): void {
  try {
    process.kill(id, signal);
  } catch {
    // The process has ended meanwhile.
  }
}
