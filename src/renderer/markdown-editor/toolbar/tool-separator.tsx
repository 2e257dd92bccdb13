export const ToolSeparator = () => <span aria-hidden className="mx-1 h-4 w-px bg-border" />;
