import type { RootPlace } from "@riziro/storage/root";
import type { AgentWorkspace } from "@riziro/shared/messages";

/** A list or record of the person's that only its owner can merge with another computer's. */
export interface CarriedDocument {
  /** Where it lies, and what it is called. */
  place: RootPlace;
  /** Its name in a package, where that is not the usual one. */
  packedAs?: string;
  /** The document names sessions, so they come first. */
  needsSessions?: true;
  /** For a folder, or a file that its owner has to copy. `merge` gets the path then, and else the JSON value. */
  isFolder?: true;
  copyTo?(path: string): void | Promise<void>;
  /** What in it is the person's to take along; all of it when absent. */
  ownPart?(stored: unknown): unknown;
  /** For a package that has no keys, as far as they are not sealed where it lies. */
  withoutKeys?(stored: unknown): unknown;
  /** What of the person's will be other than now, in their words. They read it before they agree. */
  replaces?(packed: unknown): string[];
  /** Further JSON files in the root that belong to it, by their names. */
  besides?(): string[];
  /** Takes in what is not here yet, and tells whether there was anything. */
  merge(packed: unknown, context: MergeContext): boolean | Promise<boolean>;
}

export interface MergeContext {
  /** The workspaces of the package, and who they are here. */
  renamed: ReadonlyMap<string, string>;
  renamedSlugs: ReadonlyMap<string, string>;
  /** Keeps what is about to be replaced where the person can find it. */
  keep(path: string): Promise<void>;
  /** The same for what is no file of its own. It is on the disk at once. */
  keepText(name: string, text: string): void;
  /** The person reads it when the import has ended. */
  warn(text: string): void;
  /** What is here stays as it is. The person hears of what was changed later on the other computer. */
  keepOwn(own: readonly (Dated & { name: string })[], packed: readonly Dated[]): void;
  /** One of the files that belong to the document, by its name. Undefined when it did not come along. */
  beside(name: string): Promise<unknown>;
}

interface Dated {
  id: string;
  updatedAt?: number | undefined;
}

/** What a feature keeps in the folder of each workspace, and merges itself. */
interface CarriedWorkspaceData {
  label: string;
  /** `unpacked` is the workspace's folder in the package. Answers the names of what is new or other now. */
  merge(workspace: AgentWorkspace, unpacked: string, options: MergeOptions): Promise<string[]>;
}

interface MergeOptions extends Pick<MergeContext, "keep" | "warn"> {
  overwrites: boolean;
}

/** Features add theirs here, from their wiring. */
export interface Carried {
  documents: CarriedDocument[];
  workspaceData: CarriedWorkspaceData[];
}
