import { configuration } from '#main/base/platform'
import type { ImportCandidate } from '#shared/library/items'
import { serverCandidate } from './names.ts'

type SkillCandidate = Extract<ImportCandidate, { kind: 'skill' }>

const GITHUB =
  /^(?:https?:\/\/)?(?:www\.)?github\.com\/([\w.-]+)\/([\w.-]+?)(?:\.git)?(?:\/(?:tree|blob)\/([^/\s?#]+)(?:\/([^\s?#]*))?)?\/?(?:[?#]\S*)?$/i
const SERVER = /^https?:\/\/\S+\/(mcp|sse)\/?$/i
const SKILL_PAGE = /^\/skills\/([a-z\d][a-z\d-]{0,80})\/?$/i

/** A repository, or one folder in it. */
export function parseGitHubUrl(text: string): SkillCandidate | undefined {
  const [, owner, repository, ref, folder = ''] = GITHUB.exec(text) ?? []
  if (!owner || !repository) return undefined
  const path = folder.replace(/\/?SKILL\.md$/i, '').replace(/\/$/, '')
  const inside = path && !path.split('/').includes('..')
  return { kind: 'skill', repo: `${owner}/${repository}`, ...(ref && { ref }), ...(inside && { path }), from: 'GitHub' }
}

const withoutScheme = (address: string) => address.replace(/^(?:https?:\/\/)?(?:www\.)?/i, '')

/** The maker's site, without the scheme; empty where none is set. */
export const siteName = (): string => withoutScheme(configuration.site)

/** A page of the maker's site about one skill. */
function skillPage(text: string): ImportCandidate | undefined {
  const address = withoutScheme(text)
  const base = [configuration.site, configuration.skillPages]
    .map(withoutScheme)
    .find((site) => site && address.toLowerCase().startsWith(`${site.toLowerCase()}/`))
  const slug = base && SKILL_PAGE.exec(address.slice(base.length))?.[1]
  return slug ? { kind: 'catalog', slug: slug.toLowerCase(), from: siteName() || base } : undefined
}

function serverAddress(url: string): ImportCandidate | undefined {
  const kind = SERVER.exec(url)?.[1]
  if (!kind) return undefined
  return serverCandidate({ type: kind.toLowerCase() === 'sse' ? 'sse' : 'http', url }, 'адрес сервера')
}

/** Begins only where the marks do: from each of them anew, a row of dots across the page would take seconds. */
const MARKS_AROUND = /^[(<"«]+|(?<![)>"»,.;])[)>"»,.;]+$/g

/** What the addresses among other words lead to. */
export const linksIn = (line: string): ImportCandidate[] =>
  line.split(/\s+/).flatMap((word) => {
    const address = word.replace(MARKS_AROUND, '')
    return skillPage(address) ?? parseGitHubUrl(address) ?? serverAddress(address) ?? []
  })
