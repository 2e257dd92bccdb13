import { cva } from "class-variance-authority";

/** The box around everything that takes text or a choice, so that all of them look alike side by side. */
export const fieldBox = cva(
  [
    "flex w-full min-w-0 items-center gap-2 rounded-md border border-outline/50 bg-field text-control text-foreground transition-colors select-text",
    "hover:border-outline has-disabled:pointer-events-none has-disabled:opacity-50 disabled:pointer-events-none disabled:opacity-50",
    "focus-within:border-ring focus-within:ring-3 focus-within:ring-ring/25",
    "has-aria-invalid:border-danger has-aria-invalid:ring-danger/25 aria-invalid:border-danger aria-invalid:ring-danger/25",
  ],
  {
    variants: { lines: { one: "h-8 px-2.5", many: "px-2.5 py-1.5" } },
  },
);
