/** `npm run torture -- [--seed <number>] [--seconds <number>]` */
import { randomInt } from "node:crypto";
import { parseArgs } from "node:util";
import { torturePlugins } from "./plugins";
import { torture, TortureFailure } from "./torture";
import { tortureTravel } from "./travel";
import { tortureWayBack } from "./way-back";

const { values } = parseArgs({
  args: process.argv.slice(3),
  options: { seed: { type: "string" }, seconds: { type: "string", default: "60" } },
});
const seed = Number(values.seed ?? randomInt(2 ** 32));
console.log(`种子 ${seed}（重复这一次：npm run torture -- --seed ${seed}）`);
try {
  const { steps, deaths, refusals } = await torture({ seed, seconds: Number(values.seconds) });
  console.log(`${steps} 次操作，写入进程终止 ${deaths} 次，磁盘写满 ${refusals} 次：已确认的内容全部完好。`);
  const { rounds, cutCaptures, cutRestores } = await tortureWayBack({ seed, seconds: Number(values.seconds) / 2 });
  console.log(
    `${rounds} 轮回退，采集中途终止 ${cutCaptures} 次，回退中途终止 ${cutRestores} 次：每个文件都完整，重做后与该轮之前一致。`,
  );
  const travel = await tortureTravel({ seed, seconds: Number(values.seconds) / 2 });
  console.log(
    `${travel.rounds} 轮备份，导出中途终止 ${travel.cutExports} 次，导入中途终止 ${travel.cutImports} 次，磁盘写满 ${travel.refusals} 次：内容都完整，也没有重复。`,
  );
  console.log(`安装、更新和卸载插件时终止 ${torturePlugins().deaths} 次：插件完整，没有多余的授权。`);
} catch (error) {
  if (!(error instanceof TortureFailure)) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
