import { useRef, type ReactNode } from "react";

/** The browser's own picker, which every machine has. `picker` belongs anywhere on the page. */
export function useFilePicker(onFiles: (files: File[]) => void): { picker: ReactNode; askForFiles(): void } {
  const input = useRef<HTMLInputElement>(null);
  return {
    askForFiles: () => input.current?.click(),
    picker: (
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])]);
          target.value = ""; // or the same file could not be picked again
        }}
      />
    ),
  };
}
