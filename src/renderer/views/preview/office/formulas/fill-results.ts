/*
 * Unpacks a workbook, asks missingAnswers for the results that it lacks, and writes them into the
 * XML of the sheets before packing it again. Cells are edited as text, so whatever has no answer
 * keeps its exact XML.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { cells, columnOf, encoded, Fault, missingAnswers, cellNumber, type Answer } from "@riziro/shared/workbooks";

const mostUnpacked = 128 * 1024 * 1024;

/** The workbook with all results, or undefined when none is missing. What cannot be calculated shows its formula. */
export function fillResults(workbook: Uint8Array): Uint8Array<ArrayBuffer> | undefined {
  let size = 0;
  // The filter also adds up the stated sizes. The sum never shrinks, so once it is over the limit
  // all further parts are skipped, and the check below sees it.
  const parts = unzipSync(workbook, { filter: ({ originalSize }) => (size += originalSize) <= mostUnpacked });
  if (size > mostUnpacked) return undefined;
  const readPart = (name: string) => (parts[name] ? strFromU8(parts[name]) : "");
  const answers = missingAnswers(readPart);
  if (!answers) return undefined;
  for (const [part, ofSheet] of answers) {
    const filled = readPart(part).replaceAll(
      cells,
      (cell, letters: string, number: string, attributes: string, content = "") => {
        const answer = ofSheet.get(cellNumber(Number(number), columnOf(letters)));
        if (!answer) return cell;
        // Keeps what stands before the old value, such as the formula.
        const [before = ""] = content.split(/<v[ />]/);
        // The old type goes, since the result may be of another one. The tag is still open here:
        // answerXml adds the new type and closes it.
        return `<c r="${letters}${number}"${attributes.replace(/ t="[^"]*"/, "")}${answerXml(answer, before)}`;
      },
    );
    parts[part] = strToU8(filled);
  }
  return zipSync(parts, { level: 0 });
}

/** The end of a cell, from its type on. */
function answerXml({ result, formula }: Answer, before: string): string {
  const [type, text] =
    typeof result === "number"
      ? ["n", result]
      : typeof result === "boolean"
        ? ["b", Number(result)]
        : result instanceof Fault
          ? ["e", result.message]
          : ["str", result ?? `=${formula}`];
  return ` t="${type}">${before}<v>${encoded(String(text))}</v></c>`;
}
