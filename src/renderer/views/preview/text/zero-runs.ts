import {
  Decoration,
  EditorView,
  MatchDecorator,
  ViewPlugin,
  WidgetType,
  type DecorationSet,
  type ViewUpdate,
} from "@codemirror/view";

class ZeroRun extends WidgetType {
  constructor(readonly length: number) {
    super();
  }
  override eq(other: ZeroRun) {
    return other.length === this.length;
  }
  toDOM() {
    const element = document.createElement("span");
    element.className = "text-muted-foreground";
    element.textContent = `[${this.length.toLocaleString()} 个空字节]`;
    return element;
  }
}

const runs = new MatchDecorator({
  regexp: /\0{2,}/g,
  // Inclusive, it begins before the mark that a single one gets, and hides it.
  decoration: ([found]) => Decoration.replace({ widget: new ZeroRun(found.length), inclusive: true }),
});

/** A power cut can leave thousands of them before the first words of a line, which would stand far out of sight. */
export const zeroRuns = ViewPlugin.define<{ shown: DecorationSet }>(
  (view) => ({
    shown: runs.createDeco(view),
    update(update: ViewUpdate) {
      this.shown = runs.updateDeco(update, this.shown);
    },
  }),
  {
    decorations: ({ shown }) => shown,
    provide: (plugin) => EditorView.atomicRanges.of((view) => view.plugin(plugin)?.shown ?? Decoration.none),
  },
);
