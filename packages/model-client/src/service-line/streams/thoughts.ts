const [BEGIN, END] = ["<think>", "</think>"] as const;

interface Said {
  thought: string;
  text: string;
}

/** Where nobody parts a model's thoughts from its answer, they stand before it between tags, which come in pieces. */
export function createThoughtReader() {
  let place: "before" | "inside" | "behind" = "before";
  let held = "";

  return {
    read(text: string): Said {
      if (place === "behind" || !text) return { thought: "", text };
      held += text;
      if (place === "before") {
        const begin = held.trimStart().toLowerCase();
        if (BEGIN.startsWith(begin)) return { thought: "", text: "" };
        if (!begin.startsWith(BEGIN)) return { thought: "", text: this.rest() };
        place = "inside";
        held = held.trimStart().slice(BEGIN.length);
      }
      const end = held.toLowerCase().indexOf(END);
      if (end < 0) {
        const length = held.length - tagBegunAt(held);
        const thought = held.slice(0, length);
        held = held.slice(length);
        return { thought, text: "" };
      }
      const said = { thought: held.slice(0, end), text: held.slice(end + END.length) };
      place = "behind";
      return said;
    },
    /** What was no tag after all. */
    rest(): string {
      const text = place === "behind" ? "" : held;
      held = "";
      place = "behind";
      return text;
    },
  };
}

/** How many of the last letters may be the beginning of the closing tag. */
function tagBegunAt(text: string): number {
  const lengths = Array.from({ length: END.length - 1 }, (_, index) => END.length - 1 - index);
  return lengths.find((length) => text.toLowerCase().endsWith(END.slice(0, length))) ?? 0;
}
