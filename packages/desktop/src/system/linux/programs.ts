import { findProgram } from "../../processes";

/** Looks for the first of these programs until one is found, and keeps that. */
export function installedProgram<Name extends string>(candidates: () => readonly Name[]): () => Name | undefined {
  let found: Name | undefined;
  return () => (found ??= candidates().find((name) => findProgram(name) !== undefined));
}

export function hasDisplay(): boolean {
  return Boolean(process.env["DISPLAY"] || process.env["WAYLAND_DISPLAY"]);
}
