/** Looks into a global memory for the first time: `node program.js <folder> <changes until death>`. */
import { createGlobalMemory } from "../../src/main/agents/agent-setup/memory/global";
import { orderDeath, watchDiskChanges } from "./sudden-death";

const [folder = "", afterCalls] = process.argv.slice(2);
watchDiskChanges();
orderDeath({ afterCalls: Number(afterCalls), part: 0.5 });
await createGlobalMemory(folder).list();
