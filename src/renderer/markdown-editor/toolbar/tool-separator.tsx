/**
 * A thin upright line that lies flat inside a group marked data-upright.
 */
export const ToolSeparator = () => (
  <span
    aria-hidden
    className="mx-1 h-4 w-px bg-border group-data-upright:mx-0 group-data-upright:my-1 group-data-upright:h-px group-data-upright:w-4"
  />
);
