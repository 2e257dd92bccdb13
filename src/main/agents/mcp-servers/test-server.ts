/*
 * Tries out a server's entry over a connection of its own, which is closed again whether or not
 * the tools could be listed. Success and failure both come back as a result that can be shown and
 * stored, with names and the number of tools cut to a limit.
 */
import type { McpServerEntry, McpTestResult } from "@riziro/shared/messages";
import { connectTimeoutOf } from "./connections";
import { describeMcpFailure, McpFailure } from "./connections/failure";
import { openConnection, type ConnectionPorts } from "./connections/open-connection";

/** Of what is stored with the server, in a file that must stay readable whatever a server says. */
const MOST_TOOLS = 500;
const LONGEST_NAME = 200;
const short = (name: string) => name.slice(0, LONGEST_NAME);

/** Connects once, apart from the connections that agents use, and lists the tools. Never rejects. */
export async function testMcpServerConnection(
  entry: McpServerEntry,
  cwd: string,
  ports: ConnectionPorts,
): Promise<McpTestResult> {
  const timeoutMs = connectTimeoutOf(entry);
  // Runs from before the connecting, so listing gets what is left: of 30 seconds, 20 spent on
  // connecting leave 10.
  const deadline = AbortSignal.timeout(timeoutMs);
  const isLate = new Promise<never>((_, reject) =>
    deadline.addEventListener("abort", () =>
      reject(new McpFailure("handshake-timeout", `服务器已连接，但 ${timeoutMs / 1000} 秒内没有列出工具`)),
    ),
  );
  // The deadline can pass when nobody races against it any more, and its rejection would then
  // count as unhandled.
  isLate.catch(() => {});
  try {
    const connection = await openConnection(entry, { cwd, timeoutMs }, ports);
    try {
      const tools = await Promise.race([connection.listTools(), isLate]);
      const { serverInfo } = connection;
      return {
        success: true,
        message: tools.length > 0 ? `连接成功，发现 ${tools.length} 个工具` : "连接成功，服务器未声明工具",
        tools: tools.slice(0, MOST_TOOLS).map(({ name, annotations }) => ({
          name: short(name),
          ...(annotations?.readOnlyHint && { readOnly: true }),
        })),
        ...(serverInfo && { serverInfo: { name: short(serverInfo.name), version: short(serverInfo.version) } }),
      };
    } finally {
      // A failing close must not replace the result.
      await connection.close().catch(() => {});
    }
  } catch (error) {
    return { success: false, ...describeMcpFailure(error, entry) };
  }
}
