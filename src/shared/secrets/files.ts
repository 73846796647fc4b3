import { SECRET_PATTERNS } from './patterns.ts'

/** Known by name alone, in lower case. */
const SECRET_NAMES = [
  /\.env(?:$|[._-])|^\.envrc$/,
  /^(?:\.npmrc|\.pypirc|[._]netrc|\.git-credentials|\.htpasswd|\.pgpass)$/,
  /^id_(?:rsa|dsa|ecdsa|ed25519)/,
  /\.(?:pem|key|ppk|p12|pfx|keystore|jks|kdbx|tfstate|tfstate\.backup)$/,
  /^service[-_]account.*\.json$/,
  /token\.(?:json|txt)$/,
  /secret|credential/,
]
const TEMPLATE = /\.(?:example|sample|template)$/
/** Sources and texts are about secrets more often than they hold one; their content tells. */
const TOLD_BY_CONTENT =
  /\.(?:[cm]?[jt]sx?|vue|svelte|py|ipynb|rb|php|go|rs|java|kt|kts|scala|cs|fs|swift|m|mm|c|cc|cpp|h|hpp|dart|ex|exs|erl|clj|lua|pl|r|jl|sh|bash|ps1|sql|proto|graphql|css|scss|less|html?|md|mdx|rst|adoc|svg|png|jpe?g|pub)$/

/** The file's name says that it holds passwords or keys. */
export function isSecretFile(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  if (TEMPLATE.test(name) || TOLD_BY_CONTENT.test(name)) return false
  return SECRET_NAMES.some((pattern) => pattern.test(name))
}

const UNMISTAKABLE = ['anthropic', 'aws-akid', 'google', 'slack', 'stripe', 'telegram']
const KEYS = [
  // A key that is cut short or encrypted is one too; code that only looks for the line closes its quotes behind it.
  /-----BEGIN (?:[A-Z\d]+ )*PRIVATE KEY-----(?=\s|\\[nr]|$)/g,
  /\b(?:gh[pousr]_[A-Za-z\d]{30,99}|github_pat_\w{22,99}|glpat-[\w-]{20,99}|npm_[A-Za-z\d]{36})\b/g,
  // Not the end of a word such as "task-management-overview".
  /(?<![\w-])sk-(?:proj-)?(?=[\w-]{0,99}\d)(?=[\w-]{0,99}[A-Z])[\w-]{20,99}/g,
  ...SECRET_PATTERNS.filter(({ id }) => UNMISTAKABLE.includes(id)).map(({ re }) => re),
]

/** Keys and tokens that can't be anything else, for texts that nobody looks through: sources hold much that is similar. */
export const findKeys = (text: string): string[] => KEYS.flatMap((key) => text.match(key) ?? [])
