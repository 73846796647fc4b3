import { literal, shellKind } from './launch-parts.ts'

type Env = Record<string, string>

/** Others, such as nu or xonsh, know no `eval` and `export` of this form. */
const TAKES_EVAL = /(?:^|\/)(?:ba|da|z|k|mk|a|fi)?sh$/

/**
 * The command is typed into a shell that has read its startup files by then, and these often name a proxy, a key or a
 * home of their own. So it begins with setting the given variables again. Their values may be secret and stay out of
 * the typed line. Nothing when the user's shells have the same values anyway.
 */
export function pinned(env: Env, shell: string): { env: Env; prefix: string } | undefined {
  const own = Object.entries(env).filter(([name, value]) => process.env[name] !== value)
  if (own.length === 0 || !TAKES_EVAL.test(shell)) return undefined
  const settings = [...own, ['YELTO_LAUNCH_ENV', '']].map(
    ([name, value = '']) => `export ${name}=${literal[shellKind(shell)](value)}`,
  )
  return { env: { YELTO_LAUNCH_ENV: settings.join('; ') }, prefix: 'eval "$YELTO_LAUNCH_ENV"; ' }
}
