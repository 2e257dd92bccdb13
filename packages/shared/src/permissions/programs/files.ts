/** Programs that look into files, or handle them. */
import { having } from "../options";
import { filesOfAwk, filesOfSed } from "../text-scripts";
import { editsInPlace, handles } from "./changes";
import { findsFiles, removesFound, takesFoundFiles } from "./finding";
import { alone, filesFoundBy, looksAt, noFiles, oneFile, onlyAs, searches } from "./looks";
import {
  always,
  anyOf,
  behindOptions,
  byName,
  namingAddress,
  programs,
  saying,
  type Programs,
  type Row,
} from "./program";

/** With it a program reads files that the line does not name. */
const listOfFiles = "--files0-from";
const converts: Row = { worksOnFiles: true, writesLast: true, remembered: byName, unless: namingAddress };

const scrambles: Row = { rewrites: () => "all" };
const takesApart: Row = { rewrites: () => "parts" };
/** With these options it only shows a piece. */
const takesApartWith = (options: string): Row => ({
  rewrites: (words) => (having(options)(words) ? "parts" : undefined),
});

const searchesText = searches(
  "grep",
  // Not of grep itself, but of a program that answers to its name on some machines: start others, write settings.
  "--filter --pager --view --save-config",
  "-r -R -d --recursive --dereference-recursive --directories",
  "-R -S --dereference-recursive",
);

// What stands beside an option is why it is refused.
export const files: Programs = programs({
  "basename dirname": { reads: noFiles, takesAnyFile: true },
  "ls stat": { reads: looksAt("names"), takesAnyFile: true },
  cat: { reads: looksAt("file"), takesAnyFile: true },
  "head tail": { ...takesApartWith("-c --bytes"), reads: looksAt("file"), takesAnyFile: true },
  "wc du": { reads: looksAt("file", listOfFiles), takesAnyFile: true },
  // Writes a compiled list; writes times; starts programs that unpack.
  file: {
    reads: looksAt("file", "-C -p -z -Z --compile --preserve-date --uncompress --uncompress-noreport"),
    takesAnyFile: true,
  },
  grep: { ...takesApartWith("-o --only-matching --color --colour"), reads: searchesText, takesAnyFile: true },
  "egrep fgrep": { ...takesApartWith("-o --only-matching --color --colour"), reads: searchesText },
  "df realpath readlink": { reads: looksAt("names") },
  "nl paste column comm cmp expand pdfinfo": { reads: looksAt("file") },
  tac: { ...takesApartWith("-s --separator"), reads: looksAt("file") },
  "rev fold od hexdump": { ...scrambles, reads: looksAt("file") },
  cut: { ...takesApart, reads: looksAt("file") },
  "md5sum sha1sum sha256sum shasum cksum": { reads: looksAt("file", "-c --check") },
  diff: {
    ...takesApartWith("-y -W --side-by-side --width --line-format --old-line-format --new-line-format"),
    reads: looksAt("linked tree", "-l --paginate"),
  },
  // All of them start programs.
  rg: {
    ...takesApartWith("-o -r --only-matching --replace --color --colors"),
    reads: searches("rg", "-z --pre --pre-glob --hostname-bin --search-zip", "always", "-L --follow"),
  },
  // Writes a file; writes into a folder; starts a program.
  sort: {
    reads: looksAt("file", `-o -T --output --temporary-directory --compress-program ${listOfFiles}`),
  },
  uniq: { reads: oneFile(/^(-[cdui]+(\0|$))*/) },
  xxd: { ...scrambles, reads: oneFile(/^((-[pu]|-[lscg]\0?\d\w*)(\0|$))*/) },
  // Writes a file; writes one into every folder.
  tree: { reads: looksAt("file", "-o -R --output") },
  fd: {
    reads: looksAt("names", "-x -X -l --exec --exec-batch --list-details"),
    starts: (words) => words.flatMap((word, at) => (/^(-x|--exec(-batch)?)$/i.test(word) ? [words.slice(at + 1)] : [])),
  },
  fdfind: "fd",
  find: {
    reads: (words) => findsFiles(words, files),
    changes: removesFound,
    dangerous: saying(/(^| )-delete( |$)/),
    starts: (words) => words.flatMap((word, at) => (/^-(exec|ok)(dir)?$/.test(word) ? [words.slice(at + 1)] : [])),
  },
  xargs: {
    reads: (words, earlier) => takesFoundFiles(words, earlier, files),
    starts: behindOptions(/^-[nIPLsdaE]$/),
  },
  sed: {
    // Whole lines, as agents mostly look into a file.
    rewrites: (words) => (/^-n \d+(,(\d+|\$))?p( |$)/.test(words.join(" ")) ? undefined : "parts"),
    reads: filesFoundBy(filesOfSed),
    changes: editsInPlace,
  },
  "awk gawk": { ...takesApart, reads: filesFoundBy(filesOfAwk) },
  jq: {
    ...takesApart,
    reads(words) {
      // A filter can load files, so it must stand in the line.
      const filter = words.find(({ text }) => !text.startsWith("-"));
      if (filter?.isPattern || words.some(({ text }) => /\b(import|include|modulemeta)\b/.test(text))) return undefined;
      return looksAt("file", "-f -L --from-file --library-path --run-tests")(words);
    },
  },
  // To the terminal, and not into a file.
  pdftotext: {
    reads: (words) => (words.length > 1 && words.at(-1)!.text === "-" ? looksAt("file")(words) : undefined),
  },
  iconv: { ...scrambles, reads: looksAt("file", "-o --output") },
  pwd: { reads: onlyAs(/^(-[LP])?$/) },
  "[": { reads: onlyAs(/^(! )?-[defrswxL] \S+ \]$/) },
  test: { reads: onlyAs(/^(! )?-[defrswxL] \S+$/) },
  whoami: { reads: alone },

  tee: { changes: handles("writes", /^(-a|--append)$/), worksOnFiles: true },
  touch: { changes: handles("writes", /^-[acm]+$/), worksOnFiles: true, remembered: byName },
  mkdir: { changes: handles("makes folders", /^(-[pv]+|--parents)$/), worksOnFiles: true, remembered: byName },
  rm: { changes: handles("removes", /^(-[rRfv]+|--recursive|--force)$/), dangerous: always },
  // With "/s", that of Windows takes what is in the folder too.
  rmdir: { changes: handles("removes", /^-v$/), dangerous: saying(/(^| )(\/s|-r)/i), remembered: byName },
  cp: { changes: handles("copies", /^-[fnvpurRa]+$/), bringsFiles: true, worksOnFiles: true, remembered: byName },
  mv: { changes: handles("moves", /^-[fnvu]+$/), bringsFiles: true, worksOnFiles: true, remembered: byName },
  ln: { bringsFiles: true, worksOnFiles: true, writesLast: true, remembered: byName },
  install: { worksOnFiles: true, remembered: byName },
  "chmod chown chgrp": { dangerous: having("-R --recursive"), worksOnFiles: true, remembered: byName },
  "dd shred truncate unlink srm": { dangerous: always },
  "del erase rd ri remove-item clear-content": { dangerous: always },
  robocopy: { dangerous: saying(/\/(mir|purge|move?)\b/i) },

  // What they unpack is seen by nobody before.
  tar: {
    // With a colon, the archive would lie on another machine.
    reads: onlyAs(/^-?t[vzjJa]*f? [^-:\s][^:\s]*$/, looksAt("file")),
    dangerous: having("--remove-files"),
    bringsFiles: true,
    worksOnFiles: true,
  },
  unzip: { reads: onlyAs(/^-[lZpv]1? \S/, looksAt("file")), bringsFiles: true, worksOnFiles: true },
  "7z": { bringsFiles: true, worksOnFiles: true },
  "7za 7zr 7zz": "7z",
  zip: {
    dangerous: having("-m --move"),
    worksOnFiles: true,
    remembered: byName,
    // With these zip starts a program, or takes files out again.
    unless: having("-T --test --unzip-command -d --delete"),
  },
  "gzip gunzip": converts,
  "ffmpeg convert": converts,
  // The other half of this program writes over all pictures that it is given.
  magick: { ...converts, unless: anyOf(namingAddress, saying(/^mogrify\b/)) },
  "soffice libreoffice": { worksOnFiles: true, remembered: byName, unless: namingAddress },
  pandoc: {
    ...converts,
    unless: anyOf(namingAddress, having("-F -L -d --filter --lua-filter --defaults --pdf-engine")),
  },
  rsync: {
    dangerous: (words) => words.some((word) => /^--(del|remove-)/.test(word) || /^[\w.-]+(@[\w.-]+)?:/.test(word)),
    bringsFiles: true,
    worksOnFiles: true,
    remembered: byName,
    unless: having("-e --rsh --rsync-path"),
  },
});
