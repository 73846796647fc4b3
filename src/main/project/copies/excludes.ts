import { excludeFromGit } from '#main/project/files'

const LOCAL_HEADING = '# YeltoCode: локальные файлы проекта (секреты, крупные файлы) — не версионируются'
const LINKS_HEADING = '# YeltoCode: папки, подключённые ссылкой в копии окон'

/** Matches this one path. A line end cannot be written in the file, so any character may stand in its place. */
const lineFor = (path: string) => `/${path.replace(/[\\*?[\]!#]| $/g, '\\$&').replace(/[\r\n]/g, '?')}`

export const excludeLocalFiles = (repo: string, paths: readonly string[]): Promise<void> =>
  excludeFromGit(repo, paths.map(lineFor), LOCAL_HEADING)

/** The usual `node_modules/` matches no link. Committed and released, the link would replace the real folder. */
export const excludeLinks = (repo: string, paths: readonly string[]): Promise<void> =>
  excludeFromGit(repo, paths.map(lineFor), LINKS_HEADING)
