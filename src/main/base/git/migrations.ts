// Migrations of Alembic and Django. Each names the one that it goes on from, and a database refuses two that go on from the same.
import { posix } from 'node:path'
import { gitList } from './runner.ts'

const PLACES = ['versions', 'migrations'].map((folder) => `:(glob)**/${folder}/*.py`)
/** Other files may lie in such folders, also migrations of tools that simply carry out one after the other. */
const NAMES_FORMER = '^(down_revision|class Migration)[ :=(]'

/** The folders to which both branches have added migrations since they parted: git joins such without a conflict. */
export async function partedMigrations(dir: string, one: string, other: string): Promise<string[]> {
  const addedTo = (branch: string, since: string) => {
    const which = ['--name-only', '--no-renames', '--no-relative', '--diff-filter=A', '-z']
    // It fails where they have no commit in common.
    const diff = ['diff', ...which, `-G${NAMES_FORMER}`, `${since}...${branch}`]
    return gitList(dir, ['--no-literal-pathspecs', ...diff, '--', ...PLACES]).catch((): string[] => [])
  }
  const [ours, theirs] = await Promise.all([addedTo(one, other), addedTo(other, one)])
  const foldersOf = (files: string[], known: string[]) =>
    files.filter((file) => !known.includes(file)).map((file) => posix.dirname(file))
  const folders = new Set(foldersOf(theirs, ours))
  return [...new Set(foldersOf(ours, theirs))].filter((folder) => folders.has(folder))
}

/** For agents. */
export const HOW_TO_JOIN_MIGRATIONS =
  'Alembic: alembic merge heads; Django: manage.py makemigrations --merge --noinput; если они меняют одно и то же, сначала согласуй их'

/**
 * For an agent whose work conflicts in these files. A database carries out no Drizzle migration that is older than its last one,
 * and says nothing of it.
 */
export const howToJoinDrizzle = (files: readonly string[]): string =>
  files.some((file) => /(?:^|\/)meta\/_journal\.json$/.test(file))
    ? 'Свою миграцию Drizzle рядом с чужими не оставляй: если она старше, база молча её пропустит. Возьми в папке meta чужие файлы, свою миграцию удали и создай заново (drizzle-kit generate), а написанное в ней вручную перенеси.'
    : ''
