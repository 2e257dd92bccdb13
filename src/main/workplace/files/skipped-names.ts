/** What programs make in bulk and nobody looks for. Searches leave it out, and it is never watched. */
export const SKIPPED_FOLDERS: ReadonlySet<string> = new Set([
  "node_modules",
  ".git",
  "dist",
  ".next",
  "__pycache__",
  ".venv",
  "build",
  ".cache",
  // A project's own data.
  ".riziro",
]);

export const SKIPPED_FILES: ReadonlySet<string> = new Set([
  ".DS_Store",
  ".Spotlight-V100",
  ".Trashes",
  "Thumbs.db",
  "desktop.ini",
]);
