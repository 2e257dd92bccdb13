/** A file below one of the folders whose texts the user edits: a Skill, or memory. */
export interface TextFileContent {
  /** With "/" between its parts. */
  relativePath: string;
  isText: boolean;
  size: number;
  /** Absent when the file is no text. */
  content?: string;
}

export type TextFileTree = (TextFileFolder | TextFileLeaf)[];

export interface TextFileFolder {
  type: "directory";
  relativePath: string;
  name: string;
  children?: TextFileTree;
}

export interface TextFileLeaf {
  type: "file";
  relativePath: string;
  name: string;
  size: number;
  isText: boolean;
}
