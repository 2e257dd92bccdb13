/**
 * Splits a stream of server-sent events into the data of each. Only data counts here: every protocol names its events
 * in there once more.
 */
export function createEventDecoder(onData: (data: string) => void): { push(bytes: Uint8Array): void; end(): void } {
  const decoder = new TextDecoder();
  let rest = "";
  let data: string[] = [];

  function readLine(line: string): void {
    if (line.endsWith("\r")) line = line.slice(0, -1);
    if (line === "") return finishEvent();
    if (!line.startsWith("data")) return;
    if (line === "data") data.push("");
    else if (line[4] === ":") data.push(line.slice(line[5] === " " ? 6 : 5));
  }

  function finishEvent(): void {
    const whole = data.join("\n");
    data = [];
    if (whole) onData(whole);
  }

  function read(text: string): void {
    const lines = (rest + text).split("\n");
    rest = lines.pop()!;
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
