import { describe, expect, it } from "vitest";
import { isReadOnlyPowerShellCommand, readCommandLine } from ".";
import { literalText, readShellTokens } from "./shell-words";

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
  git -C /tmp/x --no-pager status
  git config -l
  git stash list
  git rev-parse --show-toplevel 2>/dev/null || echo "not a repository"
  git ls-files | grep -v test | wc -l
  git blame -L 10,20 src/a.ts
  git show HEAD:a.ts | sed -n '1,80p'
  \ls;
  "ls" $HOME "$HOME/a b"
  cat a.ts src/{b,c}.ts 2>&1
  nl -ba src/a.ts | sed -n '120,180p;300,+20p'
  sed -n -e '/^function a/,/^}/p' -e '$p' a.ts
  sed -E 's/[0-9]+/N/g; s|a/b|c|; /^$/d' log.txt
  sed -n '/start/,/end/{/x/!p}' a.txt
  cd /work/a && grep -rn "foo\|bar" --include=*.{ts,tsx} . | head -50
  (cd src && ls) | sort -r
  grep -n x *.py
  find . -type f \( -name '*.ts' -o -name "*.js" \) ! -path './node_modules/*' | sort | head
  find src -name '*.ts' -exec grep -l TODO {} +
  find src -name '*.ts' | grep -v test | xargs wc -l
  awk 'NR>=10 && NR<=20 {print NR": "$0}' a.ts
  awk -F, -v n=2 '/a|b/ && $3 > 5 {printf "%s -> %s\n", $1, $n} END {print NR}' a.csv
  cut -d, -f2 a.csv | sort | uniq -c | sort -rn
  wc -l < a.txt
  jq -r '.scripts | keys[]' package.json
  diff -u a.txt b.txt; echo "exit: $?"
  [ -f a ] && cat a # when it is there
  for f in a.ts src/*.ts; do echo "== $f"; head -5 "$f"; done | head -100
  f=src/a.ts; sed -n 1,5p $f
  printf '%s\n' ---; date +%F; python3 --version; command -v rg
  LC_ALL=C sort a >/dev/null
  docker ps -a; docker logs -f --tail 5 web; docker compose ps
  kubectl get pods -A; kubectl logs -f web --tail=5
  kubectl logs -fc app web --tail -1; kubectl top pods --sum
  kubectl version --client; kubectl api-resources --namespaced=false --api-group=apps; docker images --tree
  kubectl get deploy -nweb -o jsonpath='{.items[*].metadata.name}' --sort-by=.metadata.name
  ss -ltnp; systemctl status nginx; journalctl -u nginx -n 50; crontab -l
  tar -tzf a.tar.gz | head; java -version 2>&1
  gh pr view 3 --json title && gh run list
  curl -sI http://localhost:5173/a?b=1
  if [ -f a ]; then cat a; elif ! grep -q x b; then ls; else pwd; fi | head -3
`);

const hostile = {
  "sed and awk": lines(String.raw`
    sed -ni p f
    sed -n p f -i
    sed --in-place p f
    sed -f script f
    sed -n 'p;w out' f
    sed 's/a/b/w out' f
    sed 's/a/b/e' f
    sed '1e rm x' f
    sed '1r secret' f
    sed 's/[/]/p;/w out' f
    sed 's/${"[^]".repeat(41)}x' f
    sed 's/[]/x/;s/]/y/' f
    sed 'w out' -e p
    sed -n * f
    awk 'BEGIN{system("rm x")}'
    awk '{print > "out"}' f
    awk '{print $1 >> "out"}' f
    awk '{printf "a;}" > "out"}' f
    awk '{print /;/ > "out"}' f
    awk '{print 1/2, "/" | "sh"}' f
    awk 'BEGIN{"rm x" | getline}'
    awk 'BEGIN{ARGV[1]="secret"; ARGC=2} 1'
    awk -f program f
    awk -i inplace 1 f
    awk '@load "x"'
    awk -F * 1
  `),
  "find and xargs": lines(String.raw`
    find . -delete
    find . -exec rm {} +
    find . -exec cat {} \; -exec rm {} \;
    find . -exec cat {} + -delete
    find . -execdir cat {} +
    find . -exec sed -i p {} +
    find . -exec cat {}/../x \;
    find . -exec cat {}
    find . | xargs rm
    find . | xargs -I x cat x
    find . -printf secret | xargs cat
    find . | sed s/a/b/ | xargs cat
    echo secret | xargs cat
  `),
  "other ways to write or to run": lines(String.raw`
    uniq a out
    uniq -c -- a out
    uniq a*
    xxd a out
    sort --compress-program=./evil f
    sort --files0-from=list
    date -s 2020-01-01
    hostname x
    ps eww
    printf -v PATH x
    printf %n PATH
    printf -- %n PATH
    hostname ""
    test -v 'a[$(rm x)]'
    jq 'import "channels" as $c; $c'
    fd -x rm
    git config user.name x
    git config --get x --unset
    git stash
    git reflog expire --all
    git cat-file --filters HEAD:a
    make install
    bash x.sh
  `),
  "variables and loops": lines(String.raw`
    PATH=.; ls
    path=.; ls
    for PATH in .; do ls; done
    cat $SECRET
    echo $x[PATH=1]
    false && f=a; cat $f
    (f=a); cat $f
    f="p -i"; sed $f a
    f=-i; sed $f p a
    for f in p -i; do sed $f p a; done
    for f in *; do sed $f a; done
    for f in a; do rm $f; done
    for f in a; do ls; done > out
    for f in *; do cd ..; done
    for f in a; do ls; done; cat $f
    (ls) > out
    (ls) | sh
    ((PATH=1))
    ls() (cat x)
    ls 3>/dev/null/../x
    ls >/dev/null >out
    ls >&out
    ls >&2x
    cd -
    cd
  `),
  "services and archives": lines(String.raw`
    kubectl delete pod web
    kubectl get secret web -o yaml
    kubectl get pods --kubeconfig=a
    kubectl logs web --kubeconfig a
    kubectl get pods --server=https://example.com --insecure-skip-tls-verify
    kubectl logs web -fs https://example.com
    kubectl version --profile=heap --profile-output=a.docx
    kubectl get pods -o jsonpath-file=a
    podman ps --cpu-profile=a.docx
    docker rm web
    docker compose up
    ss -K
    systemctl stop nginx
    journalctl --vacuum-time=1s
    crontab a
    tar -xf a.tar
    tar -tf host:a.tar
    tar -tf a.tar --to-command=./x
    gh pr merge 3
    gh pr view 3 --web
    curl https://example.com
    curl localhost:80@example.com
    curl localhost:3000 -o a
    curl localhost:3000 -d a
    curl localhost:3000 -XDELETE
  `),
  "unknown programs": lines(String.raw`
    find . -name x -fprint out
    sed -i s/a/b/ f
    sed -n 1w/tmp/out f
    sort -o f f
    tar -cf a.tar .
    xargs ls
    less f
    man ls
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
    command ls
    time ls
    coproc ls
    while ls
    if ls; then x=a; fi; cat $x
    { ls
    pwd -P x
    whoami x
  `),
  "composition and redirection": [
    "ls; rm f",
    "ls ;rm f",
    "ls && rm f",
    "ls || rm f",
    "ls | sh",
    "ls & rm f",
    "ls &",
    "ls\nrm f",
    "ls\rrm f",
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
    ls "$[1+1]"
    ls $'\x2d'
    ls $"x"
    ls \${HOME}
    ls =ls
    ls ~root
    rg x {--pre=./evil,}
    rg x "-"*
    rg x --pr*
    rg x --pr*=./evil
    rg x -*=x
    tree -a*
    git branch x # --list
    git branch "\--list" x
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
    npm view
    npm view --json
    npm view -w x
    npm view --json true
    npm ls -h
    npm audit fix
  `),
  "git before its subcommand": lines(String.raw`
    git
    git -c core.pager=./evil log
    git -c alias.status=!./evil status
    git --git-dir=/tmp/x status
    git --exec-path=/tmp status
    git --paginate log
    git push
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
  "other machines": lines(String.raw`
    lsof -i @example.com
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
});

describe("the rules beneath it", () => {
  it.each([
    [`a "b c" 'd'`, ["a", "b c", "d"]],
    [`a\\ b  "c\\"d"\t'e\\'`, ["a b", 'c"d', "e\\"]],
    [`'' x""y`, ["", "xy"]],
    ["", []],
    [`a "b`, undefined],
    ["a\\", undefined],
  ])("words of %s", (line, words) => {
    const found = readShellTokens(line)?.map((token) => ("word" in token ? literalText(token.word) : undefined));
    expect(found).toEqual(words);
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
