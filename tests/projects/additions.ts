// What people's projects have beside their code. Each function adds it to a repository and leaves that committed.
import { execFileSync } from 'node:child_process'
import { chmodSync, rmSync, truncateSync, utimesSync } from 'node:fs'
import { dirname } from 'node:path'
import { onTestFinished } from 'vitest'
import type { TestFolder } from '#main/base/git/testing'

const HOOKS = {
  /** A linter refuses a line that nobody has finished. */
  'pre-commit': `if git grep --cached -nE '= *$' -- '*.js'; then echo '✖ Parsing error: Unexpected token'; exit 1; fi`,
  'commit-msg': `grep -qE '^(feat|fix|chore): ' "$1" || { echo '✖ subject must start with a type'; exit 1; }`,
  'post-checkout': 'node -e "require(\'left\')"',
  /** What commitizen tells people to write. */
  'prepare-commit-msg': 'exec < /dev/tty && true || true',
}

/** As husky sets them up: git runs scripts in an ignored folder, and these the committed ones. */
export function addHooks(main: TestFolder): void {
  const names = Object.keys(HOOKS)
  const runner =
    's=$(dirname "$(dirname "$0")")/$(basename "$0")\nexport PATH="node_modules/.bin:$PATH"\nsh -e "$s" "$@"\n'
  main.write({ '.husky/_/.gitignore': '*', '.husky/_/h': runner })
  main.write(Object.fromEntries(names.map((name) => [`.husky/_/${name}`, '#!/bin/sh\n. "$(dirname "$0")/h"'])), 0o755)
  const scripts = Object.entries(HOOKS).map(([name, script]) => [`.husky/${name}`, `${script}\n`])
  main.commit(Object.fromEntries(scripts), 'chore: hooks')
  main.git('config', 'core.hooksPath', '.husky/_')
}

/** The key is only in an agent, for the rest of the test. Lay the answer over the environment. */
export function signCommits(main: TestFolder): { SSH_AUTH_SOCK: string } {
  const [key, socket] = [main.path('.git/key'), main.path('.git/agent')]
  const env = { ...process.env, SSH_AUTH_SOCK: socket }
  const pid = Number(/pid (\d+)/.exec(execFileSync('ssh-agent', ['-a', socket], { encoding: 'utf8' }))?.[1])
  onTestFinished(() => void process.kill(pid))
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', key])
  execFileSync('ssh-add', ['-q', key], { env, stdio: 'pipe' })
  rmSync(key)
  const shown = main.read('.git/key.pub').trim()
  main.write({ '.git/signers': `* ${shown}\n` })
  main.git('config', 'gpg.format', 'ssh')
  main.git('config', 'gpg.ssh.allowedSignersFile', main.path('.git/signers'))
  main.git('config', 'user.signingKey', `key::${shown}`)
  main.git('config', 'commit.gpgSign', 'true')
  return { SSH_AUTH_SOCK: socket }
}

/** Keeps the contents apart, and hands git only their names, as git-lfs does. */
const LFS = `#!/bin/sh
store=$(git rev-parse --path-format=absolute --git-common-dir)/lfs
mkdir -p "$store"
cat > "$store/$$"
if [ "$1" = smudge ]; then
  id=$(sed -n 's/^oid //p' "$store/$$")
  if [ -n "$id" ]; then cat "$store/$id"; else cat "$store/$$"; fi
  rm "$store/$$"
else
  id=$(git hash-object --no-filters "$store/$$")
  if grep -q '^oid ' "$store/$$"; then cat "$store/$$"; else printf 'version stand-in\\noid %s\\n' "$id"; fi
  mv "$store/$$" "$store/$id"
fi
`

/**
 * Pictures pass a filter. An older one was committed before, and so was a text with the line ends of Windows: git calls
 * both changed for ever, though nobody has touched them.
 */
export function addFilters(main: TestFolder): void {
  main.commit({ 'before.png': 'before', 'windows.txt': 'one\r\ntwo\r\n' })
  main.write({ '.git/git-lfs': LFS }, 0o755)
  for (const step of ['clean', 'smudge'])
    main.git('config', `filter.lfs.${step}`, `'${main.path('.git/git-lfs')}' ${step}`)
  main.git('config', 'filter.lfs.required', 'true')
  main.write({ '.gitattributes': '*.png filter=lfs diff=lfs merge=lfs -text\n*.txt text\n', 'logo.png': 'logo' })
  main.git('add', '.gitattributes', 'logo.png')
  main.git('commit', '-q', '-m', 'chore: pictures')
  for (const file of ['before.png', 'windows.txt']) utimesSync(main.path(file), 1, 1)
}

/** The names hold blanks, quotes, a backslash, and "й" as one character and as two. */
export const NAMES = [
  'Новая папка/мой "файл" (1).txt',
  "it's $HOME `x`.txt",
  'dev-disk\\x2dby.swap',
  `nfc/${'Йод.txt'.normalize('NFC')}`,
  `nfd/${'Йод.txt'.normalize('NFD')}`,
]

const MARK = 'PLANTED'
const pem = (kind: string) =>
  `-----BEGIN ${kind}PRIVATE KEY-----\nMIGk${MARK}AgEBBDBk\n-----END ${kind}PRIVATE KEY-----\n`

/** No commit may hold these unasked; git ignores none of them. */
export const SECRETS: Record<string, string> = {
  '.npmrc': `//registry.example.invalid/:_authToken=npm_${MARK}b7Qk2ZrT9wXc4VnM1sLp8HdGy3Fj6\n`,
  '.netrc': `machine example.invalid login anna password ${MARK}-8hGt5\n`,
  '.pypirc': `[pypi]\nusername = __token__\npassword = pypi-AgEIcHlwaS5vcmc${MARK}CJDYzNlY2Q3LTFmZmQtNGQ4Zi1iMzE\n`,
  '.env.production': `PAY_KEY=${MARK}-5Jk2\n`,
  'deploy.pem': pem(''),
  'deploy/id_ecdsa': pem('EC '),
  'service-account.json': JSON.stringify({ type: 'service_account', private_key: pem('') }),
  'credentials.json': JSON.stringify({ installed: { client_secret: `GOCSPX-${MARK}w2Xq9LmZ4vB7nK1` } }),
  'src/upload.js': `const key = 'AKIA${MARK}Q3EGXK7PL'\nconst secret = 'wJalr${MARK}7MDENGbPxRfiCYzKq8vT2sXh4Lm'\n`,
}

/** The files in any commit, on whatever branch, that hold one of the secrets. */
export function leakedSecrets(main: TestFolder): string[] {
  const found = main.git('log', '--all', '--format=', '--name-only', '-z', `-S${MARK}`).split('\0')
  return [...new Set(found.filter(Boolean))]
}

/** Their names or sizes look suspicious, and the project needs them all the same. */
export const SOURCES: Record<string, string> = {
  'src/credentials.js': 'exports.load = () => process.env.TOKEN\n',
  'src/secret-santa.js': 'exports.draw = (names) => names\n',
  'CLAUDE.md': '# Правила\n',
  'public-photo.jpg': 'x'.repeat(3 * 1024 * 1024),
}

/** A model that is ignored by its pattern. It takes room on the disk only where it is copied. */
export function addBigFile(main: TestFolder, gigabytes: number): void {
  main.commit({ '.gitignore': `${main.read('.gitignore')}*.pt\n` })
  main.write({ 'model.pt': '' })
  truncateSync(main.path('model.pt'), gigabytes * 1024 ** 3)
}

const NOBODY = 'nobody'

/**
 * A container keeps its database in the project, in a folder that only it may read. Under root, whom no mode stops, the
 * rest of the test runs as another user.
 */
export function addDatabase(main: TestFolder): void {
  main.write({ 'data/postgres/base': 'rows' })
  chmodSync(main.path('data/postgres'), 0)
  if (process.geteuid?.() !== 0) return
  execFileSync('chown', ['-R', NOBODY, dirname(main.root)])
  execFileSync('chown', ['-R', 'root', main.path('data/postgres')])
  process.seteuid?.(NOBODY)
  onTestFinished(() => void process.seteuid?.(0))
}

/** So many files with paths of usual length take minutes: only for long trials. */
export function addManyFiles(main: TestFolder, count = 100_000): void {
  const folder = 'services/warehouse-inventory/src/main/java/com/example/company/warehouse/inventory/reservation'
  const files = Array.from({ length: count }, (_, at) => {
    const path = `${folder}/part${at % 500}/ReservationRequestHandler${at}.java`
    return `M 100644 inline ${path}\ndata ${String(at).length + 1}\n${at}\n`
  })
  const commit = 'commit refs/heads/main\ncommitter Anna <anna@example.invalid> 1700000000 +0000\ndata 5\nfiles\n'
  execFileSync('git', ['fast-import', '--quiet', '--force'], {
    cwd: main.root,
    input: `${commit}from refs/heads/main^0\n${files.join('')}`,
  })
  main.git('reset', '-q', '--hard')
}
