import * as z from "zod";

/**
 * What a release says of itself: the signed text of the update feed, and a file in each installed version. A newer program
 * reads what an older one has written, so fields are only added.
 */
export const releaseSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/),
  /** Operating system and processor, as Node.js names them: "linux-x64". */
  platform: z.string(),
  date: z.string(),
  /** Markdown. */
  notes: z.string(),
  /** The form of the data that it writes, see `DATA_FORMAT`. */
  dataFormat: z.int(),
  /** Of the key that signs the versions after it; absent in builds that do not update themselves. */
  publicKey: z.string().optional(),
  /** What it consists of. A part that the installed version has too is not fetched again. */
  parts: z.array(
    z.object({
      /** Changes with the content. */
      id: z.string().regex(/^[\da-f]{32}$/),
      /** Files and folders, from the folder of the version. */
      entries: z.array(z.string().regex(/^(?!.*(?:^|\/)\.\.?(?:\/|$))[\w@][\w@.+/-]*$/)),
      /** Unpacked. */
      bytes: z.int(),
    }),
  ),
});

export type Release = z.infer<typeof releaseSchema>;
export type ReleasePart = Release["parts"][number];

/** The packed parts as the feed offers them, under the same signature as the release itself. */
export const offeredReleaseSchema = z.object({
  release: releaseSchema,
  packages: z.record(
    z.string(),
    z.object({
      /** From the address of the feed. */
      file: z.string(),
      bytes: z.int().positive(),
      sha512: z.string().regex(/^[\da-f]{128}$/),
    }),
  ),
});

export type OfferedRelease = z.infer<typeof offeredReleaseSchema>;

/** The file of the feed. What is signed is the text, letter by letter. */
export const feedSchema = z.object({ offer: z.string(), signature: z.string() });

export const feedFileFor = (platform: string) => `latest-${platform}.json`;
