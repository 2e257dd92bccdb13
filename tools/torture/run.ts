/** `npm run torture -- [--seed <number>] [--seconds <number>] [--only stores|way-back|travel|plugins|week]` */
import { randomInt } from "node:crypto";
import { parseArgs } from "node:util";
import { torturePlugins } from "./plugins";
import { torture, TortureFailure } from "./torture";
import { tortureTravel } from "./travel";
import { tortureWayBack } from "./way-back";
import { tortureWeek } from "./week";

/**
 * Unknown options and options without their value throw here, before any part has begun.
 */
const { values } = parseArgs({
  args: process.argv.slice(3),
  options: { seed: { type: "string" }, seconds: { type: "string", default: "60" }, only: { type: "string" } },
});
/**
 * Without a given seed one is drawn from 0 to 2 ** 32 - 1, the range that an unsigned 32-bit state
 * can hold.
 */
const seed = Number(values.seed ?? randomInt(2 ** 32));
const seconds = Number(values.seconds);

/** Each part says in the end what it has seen. */
const parts = {
  async stores() {
    const { steps, deaths, refusals } = await torture({ seed, seconds });
    return `${steps} 次操作，写入进程终止 ${deaths} 次，磁盘写满 ${refusals} 次：已确认的内容全部完好。`;
  },
  async "way-back"() {
    // Half the time: with the default of 60 this part and the travels are given 30 seconds each,
    // the stores and the week 60.
    const { rounds, cutCaptures, cutRestores } = await tortureWayBack({ seed, seconds: seconds / 2 });
    return `${rounds} 轮回退，采集中途终止 ${cutCaptures} 次，回退中途终止 ${cutRestores} 次：每个文件都完整，重做后与该轮之前一致。`;
  },
  async travel() {
    const { rounds, cutExports, cutImports, refusals } = await tortureTravel({ seed, seconds: seconds / 2 });
    return `${rounds} 轮备份，导出中途终止 ${cutExports} 次，导入中途终止 ${cutImports} 次，磁盘写满 ${refusals} 次：内容都完整，也没有重复。`;
  },
  // Takes neither seed nor seconds: without a step it tries each change in turn, until an
  // operation survives its count.
  plugins: () => `安装、更新和卸载插件时终止 ${torturePlugins().deaths} 次：插件完整，没有多余的授权。`,
  async week() {
    const { deeds, refusals, faults } = await tortureWeek({ seed, seconds, tell: console.log });
    return `使用 ${deeds} 次，其中 ${refusals} 次被拒绝或没有回应，出了 ${faults} 次故障：收到的内容都在，也没有遗留。`;
  },
};

// Printed before the first part, so that the seed is known however the run ends.
console.log(`种子 ${seed}（重复这一次：npm run torture -- --seed ${seed}）`);
try {
  for (const [name, part] of Object.entries(parts)) {
    // Without `--only` the name is compared with itself, so each part runs, one after the other.
    // The first failure ends the loop.
    if (name === (values.only ?? name)) console.log(await part());
  }
} catch (error) {
  if (!(error instanceof TortureFailure)) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
