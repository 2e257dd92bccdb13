/** A name for a file that a page gives: whatever it suggests, only a name in the folder that the person chooses. */
export function downloadName(address: string, suggestedName = ""): string {
  const name = (suggestedName || lastSegment(address))
    .replace(/^.*[/\\]/s, "")
    // Marks that turn the reading direction can make a program look like a picture.
    .replace(/[\p{Cc}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu, "")
    .replace(/[<>:"|?*]/g, "_")
    .trim()
    .slice(0, 120)
    .replace(/[. ]+$/, "");
  const isDevice = /^(con|prn|aux|nul|(com|lpt)[1-9¹²³])(\.|$)/i.test(name);
  return name === "" || isDevice ? "download" : name;
}

function lastSegment(address: string): string {
  const segment = URL.parse(address)?.pathname.split("/").at(-1) ?? "";
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
