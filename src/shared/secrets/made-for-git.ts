// Files about secrets that are written to be committed: encrypted ones, and those of Kubernetes that only name a secret or leave
// a place for it. A line of any other form than those below may hold a password, and the file stays out of git.

const VAULT = /^\$ANSIBLE_VAULT;[\w.;-]+\s[\da-f\s]+$/
const SOPS = /^sops:\s*$/m
const MANIFEST = /^kind: (?:Secret|SealedSecret|(?:Cluster)?(?:ExternalSecret|SecretStore))\s*$/m

/** By sops, or for the key of a cluster. */
const ENCRYPTED = String.raw`ENC\[AES256_GCM,[\w:,+/=]+\]|A[gQ][A-D][\w+/]{300,}={0,2}`
/**
 * Text in quotes and a long number in a template may be the password itself, as in `default "…"`. Only behind these words it is
 * a name or a message.
 */
const QUOTED = String.raw`"v1" "Secret"|(?:include|required|Namespace|index [\w.$]+) "[^"]+"`
const TEMPLATE = String.raw`\{\{(?:${QUOTED}|(?!\d{4})[^"'\x60{}*])*\}\}`

const KEY = String.raw`(?:["']?[\w./-]+["']?|${TEMPLATE}):`
const CLOSED = new RegExp(String.raw`^#?(?:- )?(?:${KEY} )?(["']?)(?:${ENCRYPTED}|\$\{\w+\}|${TEMPLATE})\1$`)
/** Of words alone: another one may have a password that was in use before. */
const COMMENT = /^(?:#(?: [^:=\d]*)?)?$/
const HEADING = new RegExp(`^(?:- )*${KEY}$`)
const NAME = String.raw`["']?(?:[\w.,:/-]|${TEMPLATE})+["']?`
/** What a secret is called, where it is kept, and what is made of it. Other keys may have a value, as below `template: data:`. */
const REFERENCE = new RegExp(
  `^(?:- )*(?:${[
    'name|namespace|kind|type|immutable|creationTimestamp|app|component|env|chart|release|heritage',
    'secretKey|key|property|version|service|region|role|server|path|mountPath|projectID',
    String.raw`\w+(?:Policy|Strategy|Interval|Version)|["']?[\w.-]+/[\w.-]+["']?`,
  ].join('|')}): ${NAME}$`,
)
const ABOUT_SECRET = /^(?:apiVersion|kind|type|immutable|metadata|spec)$/

function isClosed(document: string): boolean {
  const isManifest = MANIFEST.test(document)
  /** The key without indent that the line belongs to. */
  let part = ''
  return document.split('\n').every((line) => {
    const content = line.trim()
    if (/^[^\s#{]/.test(line)) part = line.split(':')[0]!
    if (CLOSED.test(content) || COMMENT.test(content)) return true
    if (part === 'sops') return content === 'sops:' || /^\s[^#]*$/.test(line)
    // What else such a manifest has are values, and one that is still missing will be filled in.
    if (isManifest && !ABOUT_SECRET.test(part)) return content === `${part}:`
    return HEADING.test(content) || (isManifest && REFERENCE.test(content))
  })
}

export const isMadeForGit = (text: string): boolean =>
  VAULT.test(text) || ((MANIFEST.test(text) || SOPS.test(text)) && text.split(/^---\s*$/m).every(isClosed))
