// Hugo builds a site into `public`, where others have sources of their own.
import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** One of these lies at the top of each of its projects. */
const SIGNS = ['hugo.toml', 'hugo.yaml', 'hugo.yml', 'hugo.json', 'archetypes/default.md', 'config/_default']
export const OF_HUGO = ['public', 'resources/_gen', '.hugo_build.lock']

export const isOfHugo = (project: string, path: string): boolean =>
  OF_HUGO.includes(path) && SIGNS.some((sign) => existsSync(join(project, sign)))
