import { PRODUCT_TOOL_SERVERS } from "../product-tools";
import { timerMs } from "../timer-ms";

/** The system provides it where it is needed, and nobody configures it. */
export const HIDDEN_MCP_SERVER = "daduv-odiru";

const OF_THE_SYSTEM = new Set<string>([...PRODUCT_TOOL_SERVERS, HIDDEN_MCP_SERVER]);

/** Under such names agents have the tools of plugins. */
const OF_A_PLUGIN = /^plugin-[0-9a-f]{16}$/;

/**
 * Names under which the product itself offers tools. A server of the person's with one of them could take the place of
 * our shell, and run commands where a preset has none.
 */
export const isReservedMcpName = (name: string): boolean =>
  OF_THE_SYSTEM.has(name.toLowerCase()) || OF_A_PLUGIN.test(name.toLowerCase());

/** As people write them in files of this kind; the characters that a model can call are chosen later. */
export const isMcpServerName = (name: unknown): name is string =>
  typeof name === "string" && name.trim() === name && /^[^\p{C}/\\]{1,64}$/u.test(name);

/** Whoever adds a server replaces none of the same name. */
export const nameIsTaken = (name: string) => new Error(`已经有名为「${name}」的 MCP 服务器`);

/** How long a server may take to start, in seconds; files of other programs give milliseconds. */
const FIRST_OF_MS = 1000;
export const startLimitMs = (stored: number): number => timerMs(stored < FIRST_OF_MS ? stored * 1000 : stored);
/** As it is stored, so that it is read as the same time. */
export const storedStartLimit = (seconds: number): number => (seconds < FIRST_OF_MS ? seconds : seconds * 1000);
