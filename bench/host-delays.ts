import path from "node:path";
import { pathToFileURL } from "node:url";
import type { HostProcess } from "../e2e/frame/host-process";
import { until } from "../e2e/frame/until";
import { projectFolder } from "../tools/setup/project.mjs";

/** The environment of a host whose delays are to be measured. */
export const withDelayProbe = {
  NODE_OPTIONS: `--import=${pathToFileURL(path.join(projectFolder, "bench/host-delays-probe.mjs")).href}`,
};

/** How long the host's event loop kept a timer waiting, each time, while the work was done. */
export async function hostDelaysDuring(host: HostProcess, work: () => Promise<unknown>): Promise<number[]> {
  const from = host.log().length;
  process.kill(host.id, "SIGUSR2");
  await work();
  process.kill(host.id, "SIGUSR2");
  const told = await until(
    "the host tells its delays",
    () => /host delays: (\[.*\])\n/.exec(host.log().slice(from))?.[1],
  );
  return JSON.parse(told) as number[];
}
