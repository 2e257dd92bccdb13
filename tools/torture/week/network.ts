/** The way from this computer to everybody else, which breaks, goes silent and comes back as another one. */
import { connect, createServer, type AddressInfo, type Socket } from "node:net";

export async function createNetwork() {
  let state: "whole" | "broken" | "silent" = "whole";
  const lines = new Set<{ near: Socket; far: Socket }>();
  const closings: (() => void)[] = [];

  function join(near: Socket, port: number): void {
    if (state === "broken") return void near.resetAndDestroy();
    const line = { near, far: connect(port, "127.0.0.1") };
    lines.add(line);
    for (const end of [line.near, line.far]) {
      end.on("error", () => {});
      end.on("close", () => {
        lines.delete(line);
        line.near.destroy();
        line.far.destroy();
      });
    }
    line.far.pipe(near).pipe(line.far);
    if (state === "silent") silence(line);
  }
  function silence({ near, far }: { near: Socket; far: Socket }): void {
    near.unpipe(far).pause();
    far.unpipe(near).pause();
  }
  /** Nobody remembers the lines of before. */
  const forgetLines = () => lines.forEach(({ near }) => near.resetAndDestroy());

  return {
    /** An address that leads to the given one as long as the network is whole. */
    async wayTo(url: string): Promise<string> {
      const { port } = new URL(url);
      const server = createServer((near) => join(near, Number(port)));
      await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
      closings.push(() => server.close());
      return url.replace(port, String((server.address() as AddressInfo).port));
    },
    break(): void {
      state = "broken";
      forgetLines();
    },
    /** Lines stay open and open anew, and nothing comes over them. */
    silence(): void {
      state = "silent";
      lines.forEach(silence);
    },
    mend(): void {
      if (state === "silent") forgetLines();
      state = "whole";
    },
    close(): void {
      for (const close of closings) close();
      forgetLines();
    },
  };
}
