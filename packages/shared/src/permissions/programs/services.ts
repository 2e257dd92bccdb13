/** What runs in containers, in databases or on other machines. */
import { having } from "../options";
import type { Argument } from "../shell-expansion";
import { textsOf, toldItsVersion, type Look } from "./looks";
import { ofCompose, ofGlab } from "./obeyed-files";
import { always, anyOf, behindOptions, byName, programs, saying, usual, type Named, type Row } from "./program";

/** Headers and types only look like addresses. */
const addressesIn = (words: readonly string[]): string[] =>
  words
    .filter((word) =>
      /^https?:\/\/|^localhost\b|^\d+\.\d+\.\d+\.\d+\b|^[\w-]+(\.[\w-]+)*\.[a-z]{2,}(:\d+)?(\/|$)/i.test(word),
    )
    .map((word) => (word.includes("://") ? word : `http://${word}`));

const isOwnMachine = /^(https?:\/\/)?(localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\]|[\w-]+\.localhost)([:/?]|$)/i;
const methodOf = (words: readonly string[]) =>
  /(?:^| )(?:-\w*X|--request|--method)[ =]?(\w+)/.exec(words.join(" "))?.[1];
const carriesMore = (words: readonly string[]) => {
  const method = methodOf(words);
  return (
    (method !== undefined && !/^(get|head|options)$/i.test(method)) ||
    words.some((word) =>
      /^-[a-zA-Z]*[dFT]|^--(data|form|json|upload-file|post-(data|file)|body-(data|file))/.test(word),
    )
  );
};
/** A request to somebody else's machine that carries more than its address. */
const sends = (words: readonly string[]) => {
  const addresses = addressesIn(words);
  return !(addresses.length > 0 && addresses.every((word) => isOwnMachine.test(word))) && carriesMore(words);
};

/** With any other option a request may go elsewhere, or write a file. */
const onlySpeaks =
  /^(-[sSiIvLkfNG46#]+|-X[A-Z]+|-m\d+|--(silent|show-error|include|head|verbose|location|insecure|fail|fail-with-body|no-buffer|get|compressed|http1\.1|no-progress-meter|(max-time|connect-timeout|retry(-delay|-max-time)?|request)=?\w*))$/;
const takesText =
  /^(-[sSiIvLkfNG46#]*[XHdAFmuw]|--(request|header|data(-raw|-binary|-urlencode)?|json|form|user|user-agent|max-time|connect-timeout|retry|retry-delay|retry-max-time|write-out))$/;

/** To the same machine and port, in the same way, without writing a file. What changes or ends something is told apart. */
function byServer({ name, rest }: Named): string | undefined {
  const origins = new Set(addressesIn(rest).map((address) => /^https?:\/\/[^/?#]*/i.exec(address)![0]));
  for (let at = 0; at < rest.length; at++) {
    const word = rest[at]!;
    if (takesText.test(word)) {
      const value = rest[++at] ?? "";
      if (/%output|^@/.test(value) && word.includes("w")) return undefined;
    } else if (/^(-\w*o|--output)$/.test(word)) {
      if (rest[++at] !== "/dev/null") return undefined;
    } else if (word.startsWith("-") ? !onlySpeaks.test(word) : addressesIn([word]).length === 0) return undefined;
  }
  const method = methodOf(rest) ?? (carriesMore(rest) ? "POST" : "GET");
  // Many servers are told by the address what to do.
  if (addressesIn(rest).some((address) => /delete|destroy|drop|purge|remove|reset|shutdown/i.test(address)))
    return undefined;
  if (origins.size !== 1 || !/^(GET|HEAD|OPTIONS|POST)$/i.test(method)) return undefined;
  return [...name, ...(/^post$/i.test(method) ? ["-X POST"] : []), ...origins].join(" ");
}

/** A look at what runs on this machine, such as one's own page. An address can name another behind "@". */
const ownServer = /^(https?:\/\/)?(localhost|127\.0\.0\.1|\[::1\])(:\d+)?([/?][^@\\]*)?$/i;
function looksAtOwnServer(words: readonly Argument[]): Look | undefined {
  const texts = textsOf(words);
  const isOwn = texts.some((text) => ownServer.test(text));
  const isLook = texts.every((text) => ownServer.test(text) || /^(-[sSiIvkfNG46#]+|-m\d+|--silent|--head)$/.test(text));
  return isOwn && isLook ? { paths: [] } : undefined;
}

const changesData = saying(
  /\b(drop|truncate|delete|alter|update|replace|grant|revoke|flushall|flushdb|dropDatabase|del)\b/i,
);

/** Words that end something, among the commands of a program that has many: "prune", "delete-bucket", "DeleteInstance". */
const ends =
  /(^|[-:])(delete|destroy|remove|rm|rb|purge|prune|terminate|drop|reset|wipe|kill|uninstall|archive|transfer|revoke|deprovision)(-|$)|^(Delete|Destroy|Release|Remove|Reset|Revoke|Stop|Terminate)[A-Z]/;
const publishes = /^(publish|unpublish|deprecate|yank|deploy|drain|login|logout|push)$/;
const endsSomething = anyOf(
  (_, command) => command.some((word) => ends.test(word) || publishes.test(word)),
  having("--delete --force-reset --purge"),
);

/** Any other option may send the person's login to another server, start a program, or read and write files here. */
function asksService(option: RegExp, refused = /^$/): Row {
  const isKnown = (word: string) => !refused.test(word) && (!word.startsWith("-") || option.test(word));
  return {
    ...usual,
    unless: (words) => !words.every(isKnown),
    reads: (words) =>
      words.every(({ text, isPattern }) => !isPattern && isKnown(text)) ? { paths: [], sends: true } : undefined,
  };
}

const ownOptions = /^(-[nuwevpc]|--(namespace|user|workdir|env|volume|publish|name|container))$/;
const runsInContainer: Row = {
  // Behind the container's name.
  starts: (words) => behindOptions(ownOptions)(words).map((rest) => rest.slice(1).filter((word) => word !== "--")),
};
const viewOption =
  /^(-[a-z]+\d*|--(all|details|digests|filter|follow|format|index|last|latest|no-color|no-log-prefix|no-stream|no-trunc|orphans|pod|protocol|quiet|services|short|since|size|status|tail|timestamps|tree|until)(=.*)?)$/;
const containers = {
  "ps images logs top port stats version info ls": asksService(viewOption),
  "build create start stop restart pause unpause pull tag rename wait attach commit": usual,
  // With these it makes the data anew that containers keep.
  up: { remembered: byName, unless: having("-V --renew-anon-volumes") },
  "inspect list connect disconnect use show": usual,
  "exec run": runsInContainer,
};

/** The letters in front need no value, and the last one may have it in the same word. */
const clusterOption =
  /^(-[Apw]*([clLno].*)?|--(all-containers|all-namespaces|api-group|api-version|client|container|containers|context|field-selector|ignore-not-found|label-columns|limit-bytes|max-log-requests|namespace|namespaced|no-headers|output|prefix|previous|recursive|request-timeout|revision|selector|short|show-events|show-kind|show-labels|since|since-time|sort-by|sum|tail|timeout|timestamps|verbs|watch|watch-only)(=.*)?)$/;
const followsLogs = new RegExp(`^(-[fp]+(c.*)?|--follow(=.*)?|-\\d+)$|${clusterOption.source}`);
const usualInCluster: Row = { ...asksService(clusterOption), reads: undefined };

const isQuery = /^(list|ls|show|get|describe|status|logs?|view|search|whoami|version)(-|$)|^(Describe|List|Get)[A-Z]/;
const isSecret = /secret|token|password|key|credential|parameter/i;
/** A template in a file here would be shown as it is. */
const secretOrFile = new RegExp(`${isSecret.source}|(columns|path|template)-?file`, "i");

/**
 * The programs of clouds have more commands than anybody lists, so only what asks for something is remembered by its
 * name.
 */
const cloud: Row = {
  hasManyCommands: true,
  dangerous: endsSomething,
  unless: having("--endpoint-url --api"),
  remembered: (call) =>
    isQuery.test(call.name.at(-1)!) && !isSecret.test([...call.name, ...call.rest].join(" "))
      ? call.name.join(" ")
      : undefined,
};

/** GitHub's program finds out about the repository by asking git. */
const looksThere: Row = {
  ...usual,
  reads: (words) =>
    having("-w --web --help")(textsOf(words))
      ? undefined
      : { paths: [], gitFolder: ".", callsServer: true, sends: true },
};
const codeHost: Row = {
  dangerous: anyOf(endsSomething, (_, command) =>
    command.some((word) => /^(merge|close|create|edit|set|rename|lock|run|comment|review)$/.test(word)),
  ),
  commands: {
    "pr mr issue repo run release workflow": {
      commands: {
        "view list status diff checks": looksThere,
        "checkout clone download watch": usual,
      },
    },
    api: { dangerous: anyOf(carriesMore, having("-f -F --field --raw-field --input")) },
  },
};

export const services = programs({
  curl: { reads: looksAtOwnServer, dangerous: sends, remembered: byServer },
  "wget http https xh": { dangerous: sends },
  "ssh scp sftp ftp telnet nc ncat netcat": { dangerous: always },
  "psql mysql mariadb sqlite3 mongosh mongo redis-cli clickhouse-client duckdb": { dangerous: changesData },
  "dropdb dropuser": { dangerous: always },
  mysqladmin: { dangerous: saying(/\bdrop\b/) },
  rclone: { dangerous: saying(/^(sync|move\w*|delete\w*|purge|rmdirs?|cleanup)\b/) },
  restic: { dangerous: saying(/\b(forget|prune)\b/) },
  adb: { dangerous: saying(/\b(uninstall|rm|wipe)\b/) },

  docker: {
    dangerous: endsSomething,
    // podman takes these behind each of its commands: programs to start, and files to write.
    unless: having("--conmon --cpu-profile --hooks-dir --memory-profile --network-cmd-path --runtime"),
    reads: toldItsVersion,
    commands: {
      ...containers,
      compose: {
        obeys: [ofCompose],
        commands: {
          ...containers,
          down: { dangerous: having("-v --volumes --rmi"), remembered: byName },
        },
      },
      "builder buildx container context image manifest network plugin service stack volume": {
        commands: containers,
      },
    },
  },
  podman: "docker",
  kubectl: {
    dangerous: endsSomething,
    commands: {
      "get describe": asksService(clusterOption, secretOrFile),
      logs: asksService(followsLogs),
      "top explain version api-resources": asksService(clusterOption),
      "cluster-info": usualInCluster,
      exec: runsInContainer,
      rollout: { commands: { "status history": usualInCluster } },
    },
  },
  helm: {
    dangerous: endsSomething,
    unless: having("--kube-apiserver --kubeconfig --post-renderer"),
    commands: { "list ls status history template lint": usual },
  },
  terraform: {
    dangerous: anyOf(endsSomething, saying(/\b(apply|import|taint|force-unlock|state (mv|push))\b/)),
    commands: { "init plan validate fmt show output": usual },
  },
  tofu: "terraform",
  pulumi: { dangerous: anyOf(endsSomething, saying(/\b(up|cancel)\b/)), commands: { preview: usual } },
  gh: codeHost,
  glab: { ...codeHost, obeys: [ofGlab] },
  "aws az gcloud gsutil aliyun tccli doctl flyctl fly heroku vercel netlify wrangler firebase supabase": cloud,
  "stripe kaggle hf prisma": cloud,
  "apt apt-get dnf yum pacman snap supervisorctl pm2 ollama ansible vagrant": cloud,
});
