import { shellHomes } from '#main/base/platform'
import { LOOPBACK } from '#main/base/processes'
import { isUsual, literal, shellKind } from './launch-parts.ts'

type Env = Record<string, string>

/** What the terminals of panes understand. */
export const TERM = 'xterm-256color'

/**
 * A line for each kind of shell, neither with single quotes. The startup files of the one may end in the other, and fish
 * would refuse a whole text with a `case` in it. Only fish has no `unset`.
 */
const inEither = (posix: string, fish: string) => `command -v unset >/dev/null && eval '${posix}' || eval '${fish}'`

const mergedBy = (hosts: string) => `export NO_PROXY=${hosts} no_proxy=${hosts}`

/** Does what `withDirectLoopback` does, for a proxy that only the startup files name. */
const DIRECT_LOOPBACK = inEither(
  `case "\${NO_PROXY-},\${no_proxy-}" in "*,"*|*",*") ;; *) ${mergedBy(`"\${NO_PROXY:+$NO_PROXY,}\${no_proxy:+$no_proxy,}${LOOPBACK}"`)};; esac`,
  `contains -- "*" $NO_PROXY $no_proxy; or ${mergedBy(`(string join , $NO_PROXY $no_proxy ${LOOPBACK})`)}`,
)

/**
 * Does what `otherSignIn` does, for another vendor whom only the startup files name, or direnv in the project: without that
 * one's key Claude Code would send him the login of the chosen account. `hasKey`: the user's settings have a key for him.
 */
const noOtherVendor = (hasKey: boolean) =>
  inEither(
    `[ -z "\${ANTHROPIC_BASE_URL:+${hasKey ? 'key' : `\${ANTHROPIC_AUTH_TOKEN-}`}}" ] || for name in $(env | command grep -o "^ANTHROPIC_[A-Z_]*"); do export $name=; done`,
    `test -z "$ANTHROPIC_BASE_URL" -o -z "${hasKey ? 'key' : '$ANTHROPIC_AUTH_TOKEN'}"; or for name in (set -xn | string match "ANTHROPIC_*"); export $name=; end`,
  )

/**
 * The command is typed into a shell that has read its startup files by then, and these often name a proxy, a key or a
 * home of their own. So it begins with setting the given variables again. Their values may be secret and stay out of
 * the typed line. It also removes the `marks` that have kept these files from opening tmux or its like, within which many
 * of them choose another TERM. Empty ones would not do: some programs only ask whether there is a TMUX. Nothing when the
 * user's shells have the same values anyway, and no marks.
 */
export function pinned(env: Env, shell: string, marks: Env): { env: Env; prefix: string } | undefined {
  const homes: Partial<Env> = shellHomes()
  const own = Object.entries(env).filter(([name, value]) => process.env[name] !== value && homes[name] !== value)
  const names = Object.keys(marks).join(' ')
  if (!(own.length > 0 || names) || !isUsual(shell)) return undefined
  const settings = [...own, ['TERM', TERM], ['YELTO_LAUNCH_ENV', '']].map(
    ([name, value = '']) => `export ${name}=${literal[shellKind(shell)](value)}`,
  )
  if (env.CLAUDE_CODE_OAUTH_TOKEN) settings.unshift(noOtherVendor(env.ANTHROPIC_BASE_URL === ''))
  // fish before 3.2 takes one name at a time.
  if (names) settings.push(inEither(`unset ${names}`, `set --erase ${names.replaceAll(' ', '; set --erase ')}`))
  // Where a tunnel is prescribed, only this machine goes round it.
  if (own.length > 0 && !('NO_PROXY' in env)) settings.push(DIRECT_LOOPBACK)
  return { env: { ...marks, YELTO_LAUNCH_ENV: settings.join('; ') }, prefix: 'eval "$YELTO_LAUNCH_ENV"; ' }
}

/**
 * Installers put programs into folders that the user's shells may not search: our PATH has them. It comes behind his, which may
 * begin with the Node.js of the project. `only`: his shells look for programs in the working folder, as by `node_modules/.bin`,
 * and a stranger's project could name one like the agent program, or like its helpers. There ours, which has only whole paths,
 * takes the place of his. What he types afterwards goes by his own, and so do his aliases.
 */
export const byOurPath = (path: string, shell: string, only: boolean): { env: Env; prefix: string } | undefined =>
  isUsual(shell)
    ? { env: { YELTO_LAUNCH_PATH: path }, prefix: `PATH="${only ? '' : '$PATH:'}$YELTO_LAUNCH_PATH" ` }
    : undefined
