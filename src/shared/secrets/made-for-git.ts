// Files about secrets that are written to be committed: encrypted ones, and those of Kubernetes that only name a secret or leave
// a place for it. One value that lies open, or may, and the file is none of them.

const VAULT = /^\$ANSIBLE_VAULT;[\w.;-]+\s[\da-f\s]+$/
const SOPS = 'ENC[AES256_GCM,'
const MANIFEST =
  /^kind: ["']?(?:Secret|SecretProviderClass|(?:Cluster)?(?:SealedSecret|ExternalSecret|SecretStore))["']?[ \t]*$/m

/**
 * Encrypted by sops, or filled in elsewhere. What a template has in quotes or as a long number may be the password
 * itself: `default "…"`. Only behind some words it is a name or a message.
 */
const CLOSED = new RegExp(
  `^(["']?)(?:${[
    /#?ENC\[AES256_GCM,[\w:,+/=]+\]/,
    /\$\{\w+\}/,
    /\{\{(?!-? ?\/\*)(?:(?!\d{4})[^"'`{}]|""|(?<=\b(?:include|required|(?:index|eq|ne) [\w.$]{1,99}|lookup[^|(){}]{0,99}) )"[^"]+")*\}\}/,
  ]
    .map(({ source }) => source)
    .join('|')})\\1$`,
)
/** For the key of a cluster. */
const SEALED = /^A[gQ][\w+/]{300,}={0,2}$/
/** Of words alone: others may have a password that was in use before. */
const COMMENT = /^(?:#|\{\{-? ?\/\*)[^:=\d]*$/
/** Here a text of several lines begins, or a part of JSON begins or ends. */
const BRACKET = /^(?:[|>][+-]?|[{}[\]]*)$/
const KEY = /^(["']?)([\w./-]+|\{\{[^"'`{}]*\}\})\1:(?=\s|$)/

const ABOUT_SOPS = /^sops\//
const ABOUT_SECRET = /^(?:apiVersion|kind|type|immutable|metadata|spec|sops)\//
/** Also there: what a secret is put together from, the login to where it is kept, and what `kubectl apply` has noted down. */
const VALUES =
  /\/(?:(?:template\/data|stringData|literal|headers|value\w*|[^/]*last-applied-configuration)\/|(?:password|token)\/$)/
/** A remark, or a template that sets a variable. */
const REMARK = /#|\/\*|^\{\{/

/** Of YAML, or of JSON with a line for each value. What is written in another way counts as open. */
function isClosed(document: string): boolean {
  const about = MANIFEST.test(document) ? ABOUT_SECRET : ABOUT_SOPS
  const above: { indent: number; key: string }[] = []
  return document.split('\n').every((line) => {
    const item = line.trim().replace(/,$/, '')
    const content = item.replace(/^(?:- )+/, '')
    if (CLOSED.test(content) || COMMENT.test(content) || BRACKET.test(content)) return true
    const indent = line.search(/\S/) + item.length - content.length
    while (above.length > 0 && above.at(-1)!.indent >= indent) above.pop()
    const [start, , key] = KEY.exec(content) ?? ['']
    if (key) above.push({ indent, key })
    const value = content.slice(start.length).trim()
    const place = above.map(({ key }) => `${key}/`).join('')
    if (CLOSED.test(value) || BRACKET.test(value)) return true
    if (place.startsWith('spec/encryptedData/')) return SEALED.test(value)
    return about.test(place) && !VALUES.test(place) && !REMARK.test(content)
  })
}

export const isMadeForGit = (text: string): boolean =>
  VAULT.test(text) || ((MANIFEST.test(text) || text.includes(SOPS)) && text.split(/^---[ \t]*$/m).every(isClosed))
