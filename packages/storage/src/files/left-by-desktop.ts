/** What the desktops themselves leave in folders and archives. It belongs to no package. */
export const isLeftByDesktop = (name: string): boolean => /^(\.DS_Store|Thumbs\.db|desktop\.ini|__MACOSX)$/i.test(name);
