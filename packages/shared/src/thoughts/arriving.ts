const TAGS = ["think", "thinking"];

interface Said {
  thought: string;
  text: string;
}

/** Parts the thoughts at the beginning of a text from what follows, while it comes in pieces that also cut its tags. */
export function createThoughtReader() {
  let place: "before" | "inside" | "behind" = "before";
  let held = "";
  let end = "";

  return {
    read(text: string): Said {
      if (place === "behind" || !text) return { thought: "", text };
      held += text;
      if (place === "before") {
        const begin = held.trimStart().toLowerCase();
        if (TAGS.some((tag) => `<${tag}>`.startsWith(begin))) return { thought: "", text: "" };
        const opened = TAGS.find((tag) => begin.startsWith(`<${tag}>`));
        if (!opened) return { thought: "", text: this.rest() };
        place = "inside";
        end = `</${opened}>`;
        held = held.trimStart().slice(`<${opened}>`.length);
      }
      const length = held.toLowerCase().indexOf(end);
      if (length < 0) {
        const known = held.length - lengthOfBegun(end, held);
        const thought = held.slice(0, known);
        held = held.slice(known);
        return { thought, text: "" };
      }
      const said = { thought: held.slice(0, length), text: held.slice(length + end.length) };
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

/** How many of the last letters may be the beginning of the tag. */
function lengthOfBegun(tag: string, text: string): number {
  const lengths = Array.from({ length: tag.length - 1 }, (_, index) => tag.length - 1 - index);
  return lengths.find((length) => text.toLowerCase().endsWith(tag.slice(0, length))) ?? 0;
}
