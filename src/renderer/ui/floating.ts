/** The surface of what floats over the page: menus, lists of options, popovers. It grows out of what opened it. */
export const floatingSurface =
  "z-50 rounded-lg bg-popover text-control text-foreground shadow-floating outline-none data-[state=open]:animate-unfold";
