/*
 * Turns a picture of handwriting into text by running a helper script of the platform. The
 * exported function picks a runner by platform, decodes the picture and puts it into a temporary
 * folder, and the runner starts its script on that file. Runners throw when they fail; the
 * exported function catches this and answers with empty text and an error code.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { inTemporaryFolder } from "@riziro/desktop/files";
import { powershellProgram, type runProcess } from "@riziro/desktop/processes";

interface PenRecognitionResult {
  text: string;
  error?: "unsupported-platform" | "recognize-failed" | "helper-missing";
}

interface PenPorts {
  platform: NodeJS.Platform;
  /** Where the programs lie that speak with the system's own recognition. */
  directory: string;
  run: typeof runProcess;
}

const timeoutMs = 20_000;

/** Reads what a person has written with a pen, where the system can. `image` is a PNG in Base64. */
export async function recognizeHandwriting(image: string, ports: PenPorts): Promise<PenRecognitionResult> {
  const recognize = { darwin: onMac, win32: onWindows }[ports.platform as string];
  if (!recognize) return { text: "", error: "unsupported-platform" };
  // A data URL loses its head first: "data:image/png;base64,iVBO" leaves "iVBO". Node skips
  // characters that are not Base64 instead of throwing, so useless input shows as zero bytes
  // below.
  const bytes = Buffer.from(image.replace(/^data:[^,]*,/, ""), "base64");
  if (bytes.length === 0) return { text: "", error: "recognize-failed" };

  try {
    return await inTemporaryFolder("pen-ocr", async (folder) => {
      const picture = join(folder, "ink.png");
      await writeFile(picture, bytes);
      return { text: (await recognize(picture, join(folder, "ocr.txt"), ports)).trim() };
    });
  } catch (error) {
    console.error("[pen-ocr] 识别失败:", error);
    // Only the message tells the two cases apart, so the wording thrown in `onWindows` matters
    // here.
    const isMissing = error instanceof Error && error.message.includes("missing");
    return { text: "", error: isMissing ? "helper-missing" : "recognize-failed" };
  }
}

/**
 * The text comes back on stdout, so the output path goes unused.
 */
async function onMac(picture: string, _: string, { directory, run }: PenPorts): Promise<string> {
  const script = join(directory, "recognize-text.js");
  const { exitCode, stdout, stderr } = await run("osascript", ["-l", "JavaScript", script, picture], { timeoutMs });
  if (exitCode !== 0) throw new Error(stderr.trim() || "osascript failed");
  return stdout;
}

async function onWindows(picture: string, output: string, ports: PenPorts): Promise<string> {
  const script = join(ports.directory, "PenOcr.ps1");
  // Read only to find out beforehand whether the script can be opened; its content is dropped.
  await readFile(script).catch(() => {
    throw new Error("PenOcr.ps1 missing");
  });
  const options = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-File", script];
  const args = [...options, "-Path", picture, "-OutFile", output];
  const { exitCode, stderr } = await ports.run(powershellProgram(), args, { timeoutMs });
  if (exitCode !== 0) throw new Error(stderr.trim() || "PowerShell failed");
  return readFile(output, "utf8").catch(() => "");
}
