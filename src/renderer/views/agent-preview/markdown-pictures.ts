/** The pictures beside a Markdown file become part of its text: in this page nobody could ask the host for them. */
export async function withPictures(text: string, sourceUrl: string): Promise<string> {
  // The set fetches a repeated picture once. An address ends at a space, `>` or `)`, so a title
  // after it stays out: `![a](b.png "c")` names `b.png`.
  const named = new Set([...text.matchAll(/!\[[^\]\n]*\]\(<?([^)>\s]+)/g)].map(([, address]) => address!));
  const pictures = new Map<string, string>();
  await Promise.all(
    [...named].map(async (address) => {
      // A picture that fails is left out of the map and keeps its written address, without
      // stopping the others.
      const picture = await pictureAt(address, sourceUrl).catch(() => undefined);
      if (picture) pictures.set(address, picture);
    }),
  );
  return text.replace(
    /(!\[[^\]\n]*\]\(<?)([^)>\s]+)/g,
    (_, start: string, address: string) => start + (pictures.get(address) ?? address),
  );
}

async function pictureAt(address: string, sourceUrl: string): Promise<string | undefined> {
  const url = new URL(address, sourceUrl);
  // Relative addresses resolve against the Markdown file, and those of another origin stay as
  // written.
  if (url.origin !== new URL(sourceUrl).origin) return undefined;
  const response = await fetch(url);
  if (!response.ok) return undefined;
  const picture = await response.blob();
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error!);
    reader.readAsDataURL(picture);
  });
}
