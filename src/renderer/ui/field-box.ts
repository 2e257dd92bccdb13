import { cva } from "class-variance-authority";

/**
 * The box around everything that takes text or a choice, so that all of them look alike side by side. It fills the
 * width that it gets; a setting row says how wide its fields are.
 */
export const fieldBox = cva(
  [
    "flex max-w-full min-w-0 items-center gap-2 rounded-md border border-line bg-field text-control text-foreground transition-colors hover:border-outline",
    "focus-within:border-ring focus-within:ring-3 focus-within:ring-ring/25 focus-visible:border-ring focus-visible:ring-3 focus-visible:ring-ring/25 focus-visible:outline-none",
    "has-aria-invalid:border-danger has-aria-invalid:ring-danger/25 aria-invalid:border-danger aria-invalid:ring-danger/25",
    "has-disabled:pointer-events-none has-disabled:opacity-50 disabled:pointer-events-none disabled:opacity-50",
  ],
  {
    variants: {
      lines: { one: "h-8 px-2.5", many: "px-2.5 py-1.5" },
      isChoice: {
        true: "w-(--choice-width,100%) text-left data-[state=open]:border-ring",
        false: "w-(--field-width,100%) cursor-text select-text",
      },
    },
    defaultVariants: { isChoice: false },
  },
);
