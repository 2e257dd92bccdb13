/*
 * Passes both paths through `onDisk` before the patient rename runs.
 */
import { renamePatiently as rename } from "@riziro/desktop/files";
import { onDisk } from "./disk-names";

export const renamePatiently = (from: string, to: string): void => rename(onDisk(from), onDisk(to));
