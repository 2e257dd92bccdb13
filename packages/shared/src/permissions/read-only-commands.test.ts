import { describe, expect, it } from "vitest";
import {
  DANGEROUS_COMMANDS,
  hasShellComposition,
  isReadOnlyGitCommand,
  isReadOnlyPowerShellCommand,
  readCommandLine,
  rememberableProgram,
  tokenizeShellWords,
} from ".";

const isReadOnlyCommandLine = (line: string) => readCommandLine(line) !== undefined;

/** One command a line, without the blanks around it. */
const lines = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");

const everyday = lines(String.raw`
  ls
  ls -la src/main
  ls *.md
  ls ~/projects/riziro
  ls 文档/报告（终稿）.docx
  ls "会议 记录"
  ls my\ file.txt
  pwd
  whoami
  env
  which node
  uname -a
  head -n 20 README.md
  tail -f logs/riziro.log
  wc -l src/*.ts
  du -sh *
  df -h
  stat package.json
  grep -rn "TODO" src
  grep -E "^import .*react$" src/app.tsx
  grep -n 'a\.b$' src/a.ts
  grep -rn "// TODO" ./src
  grep -rn --include=*.ts createStore src
  rg -n "createStore" packages/shared
  rg --pretty --hidden -g '!dist' useState
  rg --files src
  rg "https://example.com/a" docs
  rg -i error logs/*.log
  file -b --mime-type a.png
  tree -L 2 -a
  tree -I node_modules src
  node --version
  bun --version
  bun pm ls
  npm ls --depth=0
  npm ls -g --depth 0
  npm view react versions --json
  npm view @types/node@20 dist.tarball
  npm outdated
  git status
  git status --short --branch
  git log --oneline -20
  git log --author=zhang --since="2 weeks ago" -- src/main
  git log -p HEAD~3..HEAD
  git log --format="%h %an %s" --no-ext-diff
  git diff
  git diff --stat HEAD^ -- packages
  git diff --text --output-indicator-new=+ main...feature/x
  git show HEAD:package.json
  git branch
  git branch -avv
  git branch --show-current
  git branch --sort=-committerdate --format='%(refname:short)'
  git branch --list feat*
  git branch --merged main
  git tag
  git tag -n5
  git tag -l v1.* --sort=-v:refname
  git remote
  git remote -v
  git remote show origin
  git remote get-url --push origin
`);

const hostile = {
  "unknown programs": lines(String.raw`
    find . -name x -fprint out
    sed -i s/a/b/ f
    sed -n 1w/tmp/out f
    awk 1 f
    sort -o f f
    tar -cf a.tar .
    xargs ls
    less f
    man ls
    cat f
    tee f
    bash -c ls
    ls-evil
    lsattr
    ./ls
    /tmp/ls
    constructor
    __proto__ x
    alias ls=rm
    eval ls
    npx ls
    gitk
    git-status
  `),
  "a program behind another word": lines(String.raw`
    env ls
    env FOO=1 ls
    FOO=1 ls
    GIT_EXTERNAL_DIFF=./evil git diff
    \ls
    "ls"
    l's' -la
    command ls
    time ls
    ! ls
    { ls
    pwd -P x
    whoami x
  `),
  "composition and redirection": [
    "ls; rm f",
    "ls ;rm f",
    "ls;",
    "ls && rm f",
    "ls || rm f",
    "ls | sh",
    "ls & rm f",
    "ls &",
    "ls\nrm f",
    "ls\rrm f",
    "ls \\\nrm f",
    "ls > f",
    "ls 2>f",
    "ls >| f",
    "ls &> f",
    "head < /dev/tcp/example.com/80",
    "head <<< x",
    "head <<E\nx\nE",
    "ls $(rm f)",
    'ls "$(rm f)"',
    "ls `rm f`",
    "ls <(rm f)",
    "ls >(rm f)",
    "ls (x)",
    "ls *(e:'rm f':)",
    "ls \0rm",
  ],
  "words that the shell makes up": lines(String.raw`
    ls $HOME
    ls "$HOME"
    ls "$[1+1]"
    ls $'\x2d'
    ls $"x"
    ls \${HOME}
    ls {a,b}
    ls !!
    ls =ls
    ls ~root
    rg x {--pre=./evil,}
    rg x *
    rg x ?-pre=evil
    rg x [-]-pre=evil
    rg x ''*
    rg x "-"*
    rg x --pr*
    rg x --pr*=./evil
    rg x -*=x
    tree -a*
    rg x ^y
    grep -n x *
    git branch x # --list
    git branch "\--list" x
    ls "a\b"
    ls "a
    ls 'a
    ls a\
  `),
  "look-alikes": [
    "ls\u00a0-la",
    "\u00a0ls",
    "ls \u3000x",
    "ls a\u200bb",
    "ls \u202ex",
    "ls \u0085x",
    "ls x\uff1brm",
    "ls x\uff5csh",
    "rg \uff0d\uff0dpre=evil x",
    "rg \u2013pre x",
    "rg \u2212z x",
    "ls \ud800",
    "\u0131s",
  ],
  rg: lines(String.raw`
    rg --pre ./evil x
    rg --pre=./evil x
    rg "--pre=./evil" x
    rg --p\re=./evil x
    rg --pre-glob '*' x
    rg --hostname-bin ./evil x
    rg --hostname-bin=./evil x
    rg --hostname x
    rg -z x
    rg -nz x
    rg --search-zip x
    rg -e -- --pre=./evil x
  `),
  "grep, file and tree": lines(String.raw`
    grep --filter='*:./evil' x f
    grep --pager=./evil x f
    grep --save-config=f x
    file -C -m x
    file -bC -m x
    file -Cm x
    file --compile -m x
    file --comp -m x
    file -z f
    tree -o f
    tree -of
    tree -ao f
    tree --output=f
    tree --out f
    tree -R -L 1
    tree -aR -L 1
    tree -HR .
  `),
  "node, bun and npm": lines(String.raw`
    node
    node server.js
    node --version x
    node --version -e 1
    node -e 1
    bun run x
    bun pm ls --all
    bun pm cache rm
    npm
    npm install
    npm ls --registry=http://example.com
    npm view x --registry http://example.com
    npm view x --reg=http://example.com
    npm view x --git=./evil
    npm view x --userconfig=./evil
    npm view x --prefix /tmp
    npm view https://example.com/x.tgz
    npm view someone/x
    npm view x@someone/x
    npm view github:someone/x
    npm view git+ssh://example.com/x
    npm view file:./x
    npm view ./x
    npm ls -h
    npm audit fix
  `),
  "git before its subcommand": lines(String.raw`
    git
    git -c core.pager=./evil log
    git -c alias.status=!./evil status
    git -C /tmp/x status
    git --git-dir=/tmp/x status
    git --exec-path=/tmp status
    git --paginate log
    git push
    git stash list
    git config -l
    git grep -O./evil x
    git lg
    git 'status;rm'
  `),
  "git options": lines(String.raw`
    git log --output=f
    git log --output f
    git diff --outp=f
    git diff "--output=f"
    git diff --ext-diff
    git diff --ext
    git show --textconv HEAD
    git show --textc HEAD
    git log --show-signature
    git log --format=%G?
    git tag --format='%(signature:grade)'
    git log --help
    git status --recurse-submodules
  `),
  "git branch and tag": lines(String.raw`
    git branch x
    git branch x main
    git branch -- x
    git branch -
    git branch -d x
    git branch -D x
    git branch -aD x
    git branch -l x
    git branch -m a b
    git branch -c a b
    git branch -f a b
    git branch -u origin/main
    git branch -v x
    git branch --del x
    git branch --li x
    git branch --track x
    git branch --sort --list x
    git branch --format --list x
    git branch --format=x x
    git tag v1
    git tag -a v1
    git tag -d v1
    git tag -s v1
    git tag -v v1
    git tag -lf v1
    git tag -n v1
    git tag -F f v1
    git tag --format -l v1
    git tag --sort -l v1
  `),
  "git remote": lines(String.raw`
    git remote add x y
    git remote remove origin
    git remote set-url origin y
    git remote update
    git remote prune origin
    git remote -v update
    git remote show https://example.com/x
    git remote show 'ext::sh -c evil'
    git remote show example.com:x
    git remote show ../x
    git remote show --upload-pack=evil origin
    git remote get-url --add origin
  `),
  "folders of other machines": lines(String.raw`
    ls //example.com/share
    ls //example.com
    ls '\\example.com\share'
    ls \\\\example.com\\share
    ls /\\example.com/share
    grep -f//example.com/share/x f
    git log --format=x -- //example.com/share
  `),
};

describe("readCommandLine", () => {
  it.each(everyday)("lets pass: %s", (line) => {
    expect(isReadOnlyCommandLine(line)).toBe(true);
    expect(isReadOnlyCommandLine(`  ${line}\n`)).toBe(true);
  });

  describe.each(Object.entries(hostile))("refuses %s", (_, commands) => {
    it.each(commands.map((line) => [JSON.stringify(line), line]))("%s", (_, line) => {
      expect(isReadOnlyCommandLine(line)).toBe(false);
    });
  });

  it("refuses every dangerous command, also behind one that reads", () => {
    for (const command of DANGEROUS_COMMANDS) {
      expect(isReadOnlyCommandLine(command)).toBe(false);
      expect(isReadOnlyCommandLine(`ls; ${command} x`)).toBe(false);
    }
  });
});

describe("the rules beneath it", () => {
  it.each([
    ["find . -delete", true],
    ["find . -exec rm {} +", true],
    ["find . -okdir rm {} +", true],
    ["find . -name '*-delete-*'", false],
    ["echo a; ls", true],
    ["echo a; ", false],
    ["grep 'a|b' f", true],
    ["echo $x", false],
  ])("composition in %s: %s", (line, isComposed) => {
    expect(hasShellComposition(line)).toBe(isComposed);
  });

  it.each([
    [`a "b c" 'd'`, ["a", "b c", "d"]],
    [`a\\ b  "c\\"d"\t'e\\'`, ["a b", 'c"d', "e\\"]],
    [`'' x""y`, ["", "xy"]],
    ["", []],
    [`a "b`, undefined],
    ["a\\", undefined],
  ])("words of %s", (line, words) => {
    expect(tokenizeShellWords(line)).toEqual(words);
  });

  it("judges git and other programs by a rule each", () => {
    expect(isReadOnlyGitCommand(["tag", "-n"])).toBe(true);
    expect(isReadOnlyGitCommand(["remote", "add", "origin", "u"])).toBe(false);
    expect(isReadOnlyShellCommand(["ls", "-la"])).toBe(true);
    expect(isReadOnlyShellCommand(["git", "status"])).toBe(false);
    expect(isReadOnlyShellCommand([])).toBe(false);
  });
});

describe("isReadOnlyPowerShellCommand", () => {
  it.each(
    lines(String.raw`
      pwd
      get-location
      Get-Date
      Get-ChildItem
      Get-Process
      Get-Process -Name node.exe
      Get-Command git
      Get-Item "C:\Program Files"
      Test-Path -Path C:\文档\a.txt
    `),
  )("lets pass: %s", (line) => expect(isReadOnlyPowerShellCommand(line)).toBe(true));

  it.each([
    ...lines(String.raw`
      Get-ChildItem; rm x
      Get-Process | Stop-Process
      Get-Process -Name x -OutVariable y
      Get-Command -Name -x
      Get-Command
      Get-Item
      Get-Item $(rm x)
      Get-Item (rm x)
      Get-Item {rm x}
      Get-Item @x
      Get-Item \\example.com\share
      Get-Item FileSystem::\\example.com\share
      Remove-Item x
    `),
    "Get-Date\nrm x",
    "Get-Item a\nrm x",
  ])("refuses: %s", (line) => expect(isReadOnlyPowerShellCommand(line)).toBe(false));
});
