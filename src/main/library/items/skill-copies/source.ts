import { isSkillName } from '#main/programs/skills'
import type { CatalogItem } from '#shared/library/items'

/** A skill's folder in a repository, at the commit that the catalog names. */
export interface SkillSource {
  url: string
  owner: string
  repository: string
  sha: string
  /** Without slashes at its ends. */
  path: string
}

const COMMIT = /^[0-9a-f]{40}$/i
/** What makes up an address must not lead elsewhere. */
const isPlainName = (name: string): boolean => /^[\w.-]+$/.test(name) && name !== '.' && name !== '..'

function parseGitHubRepo(url: string): { owner: string; repository: string } | undefined {
  const [, owner = '', repository = ''] = /github\.com[/:]([^/]+)\/([^/.]+)(?:\.git)?\/?$/i.exec(url) ?? []
  return isPlainName(owner) && isPlainName(repository) ? { owner, repository } : undefined
}

export function skillSource({ install, slug }: CatalogItem): SkillSource | undefined {
  if (install.via !== 'skill-copy' || !isSkillName(slug)) return
  const { url = '', sha = '', path = '' } = install.source ?? {}
  const place = parseGitHubRepo(url)
  if (!place || !COMMIT.test(sha)) return
  return { ...place, url, sha, path: path.replace(/^\/+|\/+$/g, '') }
}
