/** One file of a page, before a document gets its nonce. */
export interface PageFile {
  contentType: string;
  cacheControl: string;
  body: Uint8Array | NodeJS.ReadableStream;
}
