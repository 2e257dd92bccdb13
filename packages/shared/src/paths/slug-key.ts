/** Two slugs with the same key name the same thing: most desktops' disks do not tell capitals from small letters. */
export const toSlugKey = (slug: string): string => slug.normalize("NFC").trim().toLowerCase();
