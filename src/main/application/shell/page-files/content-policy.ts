/**
 * What a page may load. `assetSources` name our schemes that hold pictures, sounds and films.
 *
 * Styles may stand in the page because editors, diagrams and notices bring their own. They can fetch nothing from
 * outside, for the rules of pictures and fonts hold for them too.
 */
export function contentPolicy(nonce: string, assetSources: readonly string[]): string {
  const assets = ["'self'", "data:", "blob:", ...assetSources].join(" ");
  return [
    "default-src 'none'",
    `script-src 'self' 'nonce-${nonce}'`,
    "style-src 'self' 'unsafe-inline'",
    `img-src ${assets}`,
    `media-src ${assets}`,
    `font-src ${assets}`,
    // Viewers of documents read them here.
    ["connect-src 'self'", ...assetSources].join(" "),
    // What is refused here shows as an error page in the frame. The desktop cancels these instead, so that a link in
    // generated content leaves the content in place.
    "frame-src http: https: mailto: tel:",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");
}
