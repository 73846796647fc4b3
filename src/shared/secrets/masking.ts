import { findPasswords } from './passwords.ts'
import { ACCESS_TOKEN, GIVEN_KEY, GIVEN_PASSWORDS, NAMED_KEY, SECRET_PATTERNS, type SecretPattern } from './patterns.ts'
import { passwordsOfServers } from './servers.ts'
import { WALLET_KEY } from './wallets.ts'

const DOT = '•'

/** Offsets count UTF-16 code units. */
export interface SecretMatch {
  id: string
  title: string
  start: number
  end: number
  value: string
}

/** In the order of the text and without overlaps: the match that begins first takes in those that reach into it. */
export function mergeMatches(list: readonly SecretMatch[]): SecretMatch[] {
  const merged: SecretMatch[] = []
  for (const match of [...list].sort((a, b) => a.start - b.start || b.end - a.end)) {
    const last = merged.at(-1)
    if (!last || match.start >= last.end) merged.push({ ...match })
    else if (match.end > last.end) {
      last.value += match.value.slice(last.end - match.start)
      last.end = match.end
    }
  }
  return merged
}

/** `enabled`: the ids of the kinds to look for, in place of those that are on by default. */
export function findSecrets(text: string | undefined, { enabled }: { enabled?: readonly string[] } = {}) {
  if (!text) return []
  const found: SecretMatch[] = []
  for (const { id, title, on, re, validate, within } of SECRET_PATTERNS) {
    if (!(enabled?.includes(id) ?? on)) continue
    const note = (start: number, value: string) => found.push({ id, title, start, end: start + value.length, value })
    for (const match of text.matchAll(re)) {
      const start = match.index - (match.groups?.lead?.length ?? 0)
      const value = text.slice(start, match.index + match[0].length)
      if (!validate || validate(value)) note(start, value)
      else if (within) {
        for (const part of value.matchAll(within)) if (validate(part[0])) note(start + part.index, part[0])
      }
    }
  }
  return mergeMatches(found)
}

/** What a simple pattern finds. */
export const matchesOf = ({ id, title, re }: Pick<SecretPattern, 'id' | 'title' | 're'>, text: string): SecretMatch[] =>
  [...text.matchAll(re)].map(({ 0: value, index: start }) => ({ id, title, start, end: start + value.length, value }))

/** What is a secret by its form, also where the table of `findSecrets` lacks it. */
export const findKnownForms = (text: string): SecretMatch[] =>
  mergeMatches([
    ...findSecrets(text),
    ...[ACCESS_TOKEN, WALLET_KEY, NAMED_KEY, GIVEN_KEY, ...GIVEN_PASSWORDS].flatMap((pattern) =>
      matchesOf(pattern, text),
    ),
  ])

/** «Зайди на 185.22.11.9, root / …»: so people write to their agents. */
export function findLogins(text: string): SecretMatch[] {
  const found: SecretMatch[] = []
  for (const value of passwordsOfServers(text)) {
    for (let start = text.indexOf(value); start >= 0; start = text.indexOf(value, start + value.length)) {
      found.push({ id: 'password', title: 'пароль', start, end: start + value.length, value })
    }
  }
  return found
}

/** All that must not leave this computer. */
export const findAllSecrets = (text: string): SecretMatch[] =>
  mergeMatches([...findKnownForms(text), ...findPasswords(text), ...findLogins(text)])

/** The number of bullets gives only a rough idea of the secret's length. */
const bullets = (value: string): string => DOT.repeat(Math.min(Math.max(4, Math.round(value.length / 3)), 12))

/** `matches` as `findSecrets` gives them: in order and without overlaps. */
export function maskText(text: string, matches: readonly SecretMatch[] = findSecrets(text)): string {
  let masked = ''
  let copied = 0
  for (const { start, end, value } of matches) {
    masked += text.slice(copied, start) + bullets(value)
    copied = end
  }
  return masked + text.slice(copied)
}

/** For every text that leaves this computer or is kept in a log. */
export const maskSecrets = (text: string): string => maskText(text, findAllSecrets(text))
