/*
 * Reads and writes the clipboard by running whichever of wl-copy, xclip or xsel is installed. Each
 * operation first goes through program, which throws the reason from whyUnavailable or hands out
 * the command lines; text and images then travel through the program's input and output.
 */
import { isUtf8 } from "node:buffer";
import { runProcess } from "../../processes";
import { UnavailableError, type Ability, type Clipboard } from "../../runtime";
import { hasDisplay, installedProgram } from "./programs";

/**
 * Without writeImage the program takes no images, which is what whyUnavailable looks for.
 */
interface ClipboardProgram {
  readText: [command: string, ...args: string[]];
  writeText: [command: string, ...args: string[]];
  writeImage?: [command: string, ...args: string[]];
}

const programs = {
  "wl-copy": {
    readText: ["wl-paste", "--no-newline", "--type", "text"],
    writeText: ["wl-copy", "--type", "text/plain;charset=utf-8"],
    writeImage: ["wl-copy", "--type", "image/png"],
  },
  xclip: {
    readText: ["xclip", "-selection", "clipboard", "-out"],
    writeText: ["xclip", "-selection", "clipboard", "-in"],
    writeImage: ["xclip", "-selection", "clipboard", "-in", "-target", "image/png"],
  },
  xsel: {
    readText: ["xsel", "--clipboard", "--output"],
    writeText: ["xsel", "--clipboard", "--input"],
  },
} satisfies Record<string, ClipboardProgram>;

const timeoutMs = 5_000;

export function createLinuxClipboard(): Clipboard & { whyUnavailable(ability: Ability): string | undefined } {
  const installed = installedProgram(() =>
    process.env["WAYLAND_DISPLAY"] ? (["wl-copy", "xclip", "xsel"] as const) : (["xclip", "xsel"] as const),
  );

  // The display is checked before the program, since installing one would not help without a
  // desktop. With xsel alone, "clipboard" gives undefined but "clipboard-images" gives a reason.
  function whyUnavailable(ability: Ability): string | undefined {
    if (!hasDisplay()) return "没有可用的图形桌面，无法使用剪贴板。";
    const name = installed();
    const wanted = process.env["WAYLAND_DISPLAY"] ? "wl-clipboard" : "xclip";
    if (!name) return `缺少访问剪贴板的程序，请安装 ${wanted}。`;
    const writesImages = "writeImage" in programs[name];
    return ability === "clipboard-images" && !writesImages ? `${name} 不支持图片，请安装 ${wanted}。` : undefined;
  }

  function program(ability: Ability): ClipboardProgram {
    const why = whyUnavailable(ability);
    if (why) throw new UnavailableError(ability, why);
    // A missing name has already led to a reason above, so there is one here.
    return programs[installed()!];
  }

  async function write([command, ...args]: [string, ...string[]], input: string | Uint8Array): Promise<void> {
    const { exitCode } = await runProcess(command, args, { input, timeoutMs });
    if (exitCode !== 0) throw new Error("无法写入剪贴板");
  }

  return {
    whyUnavailable,
    async readText() {
      const [command, ...args] = program("clipboard").readText;
      // An interrupted read is told apart first; otherwise a program that hangs would look like an
      // empty clipboard.
      const { exitCode, stdoutBytes, interruption } = await runProcess(command, args, { timeoutMs });
      if (interruption) throw new Error("剪贴板没有响应");
      // An empty clipboard, or one with a picture, is no failure but no text.
      return exitCode === 0 && isUtf8(stdoutBytes) ? Buffer.from(stdoutBytes).toString("utf8") : "";
    },
    // Being async, these two turn a throw from program into a rejected promise.
    writeText: async (text) => write(program("clipboard").writeText, text),
    // The check for "clipboard-images" guarantees that writeImage is there.
    writeImage: async (png) => write(program("clipboard-images").writeImage!, png),
  };
}
