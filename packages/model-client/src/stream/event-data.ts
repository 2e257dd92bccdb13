import { ReplyFailure } from "./reply";

/** A whole picture fits many times. */
const LONGEST_LINE = 64 * 1024 * 1024;

/**
 * Splits a stream of server-sent events into the data of each. Only data counts here: every protocol names its events
 * in there once more.
 */
export function createEventDecoder(onData: (data: string) => void): { push(bytes: Uint8Array): void; end(): void } {
  const decoder = new TextDecoder();
  /** The beginning of a line whose end has not come yet. */
  let rest = "";
  let data: string[] = [];

  function readLine(line: string): void {
    if (line.endsWith("\r")) line = line.slice(0, -1);
    if (line === "") return finishEvent();
    if (!line.startsWith("data")) return;
    if (line === "data") data.push("");
    else if (line[4] === ":") {
      const part = line.slice(line[5] === " " ? 6 : 5);
      // Some services leave out the empty line between two events. Within one, no record begins where another has
      // ended.
      if (data.at(-1)?.endsWith("}") && /^(?:\{|\[DONE\])/.test(part)) finishEvent();
      data.push(part);
    }
  }

  function finishEvent(): void {
    const whole = data.join("\n").trim();
    data = [];
    if (whole) onData(whole);
  }

  function read(text: string): void {
    const lines = text.split("\n"); // only what is new is searched
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    if (rest.length > LONGEST_LINE) throw new ReplyFailure("供应商发来的一行数据过长，已停止读取");
    lines.forEach(readLine);
  }

  return {
    push: (bytes) => read(decoder.decode(bytes, { stream: true })),
    end() {
      read(decoder.decode());
      readLine(rest);
      finishEvent();
    },
  };
}
