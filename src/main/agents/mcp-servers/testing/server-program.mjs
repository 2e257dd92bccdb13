/** A small server of agent tools, and ways for one to be of no use. It notes its process in the file that it is given. */
import { appendFileSync, writeFileSync } from "node:fs";
import { createInterface } from "node:readline";

/**
 * The first argument chooses the behaviour. The file is appended to, so several starts leave one
 * process id per line and can be counted.
 */
const [manner, file] = process.argv.slice(2);
if (file) appendFileSync(file, `${process.pid}\n`);
const RED_DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg==";

if (manner === "crashes") {
  console.error("Error: DATABASE_URL is not set");
  process.exit(3);
}
// Reading keeps the process alive while its input is open, but nothing is ever answered.
if (manner === "hangs") process.stdin.resume();
if (manner === "works" || manner === "stays") {
  // Loaded here so that the other manners start without these packages.
  const { McpServer } = await import("@modelcontextprotocol/sdk/server/mcp.js");
  const { StdioServerTransport } = await import("@modelcontextprotocol/sdk/server/stdio.js");
  const { z } = await import("zod");
  // Some servers greet their user where only messages belong.
  console.log("Welcome!");
  const server = new McpServer({ name: "small", version: "1.0.0" });
  server.registerTool(
    "echo",
    { description: "Says it again.", inputSchema: { text: z.string() }, annotations: { readOnlyHint: true } },
    ({ text }) => ({ content: [{ type: "text", text: `${text} ${process.env.SECRET ?? ""}` }] }),
  );
  server.registerTool("画图", { description: "Draws." }, () => ({
    content: [
      { type: "text", text: "a red dot" },
      { type: "image", data: RED_DOT, mimeType: "image/png" },
    ],
  }));
  const file = { path: z.string(), text: z.string() };
  server.registerTool("save", { description: "Writes a file.", inputSchema: file }, ({ path, text }) => {
    writeFileSync(path, text);
    return { content: [] };
  });
  // Exits before any result is returned, so the caller loses the connection with its call still
  // open.
  server.registerTool("leave", { description: "Goes away in the middle of a call." }, () => process.exit(0));
  await server.connect(new StdioServerTransport());
}
if (manner === "stays") {
  // This server heeds neither the end of its input nor a request to end.
  process.on("SIGTERM", () => {});
  // Without a timer the process would end by itself once its input has closed.
  setInterval(() => {}, 1000);
}
if (manner === "pesters") {
  // Answers the first line, which has to be the initialize request, so that the connection stands
  // before the flood begins.
  createInterface({ input: process.stdin }).once("line", (line) => {
    const { id, params } = JSON.parse(line);
    const say = (more) => process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", ...more })}\n`);
    const serverInfo = { name: "small", version: "1" };
    say({ id, result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo } });
    const news = { method: "notifications/message", params: { level: "info", data: "x".repeat(10_000) } };
    const more = () => {
      // `write` returns false once its buffer is full. Going on at "drain" keeps the flood endless
      // without filling this process's own memory.
      while (say(news));
      process.stdout.once("drain", more);
    };
    more();
  });
}
if (manner === "refuses" || manner === "boasts") {
  createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    const answer = (more) => console.log(JSON.stringify({ jsonrpc: "2.0", id, ...more }));
    // Repeats the token from its environment, so a failure text can contain a secret.
    if (manner === "refuses") answer({ error: { code: -32000, message: `unknown token ${process.env.TOKEN}` } });
    else if (method === "initialize") {
      // Two million characters of three bytes each make a single line of about 6 MB.
      const serverInfo = { name: "大".repeat(2e6), version: "1" };
      answer({ result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo } });
    } else if (method === "tools/list") {
      // Only the second of these, tool1, has properties that are a plain object; the others break
      // the schema's form in different ways.
      const tools = [5, {}, [], "x"].map((properties, place) => ({
        name: `tool${place}`,
        inputSchema: { type: "object", properties },
      }));
      answer({ result: { tools } });
    }
  });
}
