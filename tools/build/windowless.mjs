import { readFile, writeFile } from "node:fs/promises";

const WITHOUT_CONSOLE = 2;

/**
 * Writes this Node.js once more, marked as a program with windows of its own: Windows opens a console for any other that
 * is started by a link, a file or a login. A signature would no longer hold, so the copy has none.
 */
export async function writeWindowlessNode(file) {
  const program = await readFile(process.execPath);
  const optionalHeader = program.readUInt32LE(0x3c) + 24;
  const [checksum, subsystem, signature] = [64, 68, 144].map((offset) => optionalHeader + offset);
  program.writeUInt32LE(0, checksum);
  program.writeUInt16LE(WITHOUT_CONSOLE, subsystem);
  const [place, bytes] = [program.readUInt32LE(signature), program.readUInt32LE(signature + 4)];
  program.fill(0, signature, signature + 8);
  await writeFile(file, bytes > 0 && place + bytes === program.length ? program.subarray(0, place) : program);
}
