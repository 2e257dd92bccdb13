/** The shell's own words, programs that tell of the machine or change it, and those that only start another one. */
import type { Argument } from "../shell-expansion";
import { alone, noFiles, onlyAs, onlyWith, pathsIn, type Look } from "./looks";
import { always, behindOptions, byName, programs, saying, type Row } from "./program";

/** Options with a value of their own are passed over. */
const startsAnother = (takesValue?: RegExp): Row => ({ onlyStarts: true, starts: behindOptions(takesValue) });

/** With variables in front; unless it writes a file, goes elsewhere, or takes a text apart. */
const startsWithSettings = (takesValue: RegExp): Row => ({
  onlyStarts: true,
  starts(words) {
    const [started] = behindOptions(takesValue, /^-.|^\w+=/)(words);
    const own = words.slice(0, words.length - (started?.length ?? 0));
    return started && !own.some((word) => /^(-[oCS]|--(output|chdir|split-string))/.test(word)) ? [started] : [];
  },
});

function cd(words: readonly Argument[]): Look | undefined {
  const [folder, second] = words;
  if (!folder || second || folder.isPattern || /^[-+]/.test(folder.text)) return undefined;
  return { paths: pathsIn(words, "names"), enters: folder.text };
}

/** Shells take "-v" and "%n" for variables to set, and numbers for arithmetic that can set them. */
function printf(words: readonly Argument[]): Look | undefined {
  const format = words[words[0]?.text === "--" ? 1 : 0];
  return format && !format.isPattern && /^(?!-[^-])([^%]|%%|%-?\d*s)*$/.test(format.text) ? { paths: [] } : undefined;
}

export const machine = programs({
  tr: { reads: noFiles, rewrites: () => "all" },
  "echo true false seq which type uname id nproc free uptime printenv fc-list": { reads: noFiles },
  // A name behind "@" is looked up, wherever that leads.
  lsof: { reads: onlyAs(/^[^@]*$/) },
  sleep: { reads: noFiles, remembered: byName },
  wait: { remembered: byName },
  cd: { reads: cd },
  printf: { reads: printf },
  // With an argument it sets the name.
  hostname: { reads: alone },
  // Any other operand is a time to set.
  date: { reads: onlyWith(/^(\+.*|-u|-R|-I\w*)$/) },
  // Other options show the environment of other processes.
  ps: { reads: onlyAs(/^(aux|-ef)?$/) },
  // Other options end connections, or write a file.
  "ss netstat": { reads: onlyWith(/^-[altunpsrieomH46]+$/) },
  "ifconfig nvidia-smi cal history": { reads: alone },
  ulimit: { reads: onlyAs(/^-[a-zA-Z]$/) },
  source: {},
  ".": "source",
  eval: { starts: (words) => [words.join(" ")] },

  "nohup setsid builtin": startsAnother(),
  command: { ...startsAnother(), reads: onlyAs(/^-v( [\w.+-]+)+$/) },
  nice: startsAnother(/^-n$/),
  ionice: startsAnother(/^-[cnp]$/),
  stdbuf: startsAnother(/^-[ioe]$/),
  exec: startsAnother(/^-a$/),
  "xvfb-run": startsAnother(/^(-[enps]|--(server-num|server-args|auth-file|error-file))$/),
  timeout: {
    onlyStarts: true,
    starts: (words) => behindOptions(/^(-k|-s|--kill-after|--signal)$/)(words).map((rest) => rest.slice(1)),
  },
  time: startsWithSettings(/^-f$/),
  env: { ...startsWithSettings(/^(-u|--unset)$/), reads: alone },
  "watch parallel shx": { starts: behindOptions(/^-[nj]$/) },
  wsl: { starts: behindOptions(/^(-[du]|--distribution|--user|--cd)$/) },

  "sudo su doas pkexec runuser": { dangerous: always },
  "kill killall pkill xkill skill taskkill": { dangerous: always },
  "shutdown reboot poweroff halt at iptables nft ufw userdel passwd chpasswd": { dangerous: always },
  "wipefs fdisk parted format diskutil tmutil reg": { dangerous: always },
  "mkfs mkfs.ext2 mkfs.ext3 mkfs.ext4 mkfs.xfs mkfs.btrfs mkfs.vfat mkfs.fat mkfs.ntfs": { dangerous: always },
  "stop-process stop-computer restart-computer format-volume": { dangerous: always },
  "defaults schtasks": { dangerous: saying(/\bdelete\b/i) },
  crontab: { reads: onlyAs(/^-l$/), dangerous: (words) => words.join(" ") !== "-l" },
  journalctl: { reads: onlyWith(/^(-[ekfxbrnu]+\d*|--no-pager|--since=.+|[\w@.]+)$/) },
  "systemctl service launchctl": {
    reads: onlyAs(/^(--user |--no-pager )?((status|is-active|is-enabled|list-units)( [\w@.-]+)*|[\w@.-]+ status)$/),
    dangerous: saying(/\b(stop|disable|mask|kill|poweroff|reboot|halt|isolate|unload|bootout|remove)\b/),
  },
});
