// Migrations that git joins without a conflict, and that then don't all get to the database.
import { posix } from 'node:path'
import { gitList } from './runner.ts'

/** Other files may lie beside them, also migrations of tools that simply carry out whatever is new. */
const MIGRATIONS = [
  {
    // Alembic and Django, where each names the one that it goes on from, and goose.
    which: ['-G^((down_revision|class Migration)[ :=(]|-- *[+]goose Up)'],
    places: ['versions/*.py', 'migrations/*.py', '[0-9]*_*.sql'],
  },
  {
    // Flyway and golang-migrate
    which: [],
    places: ['V[0-9]*__*.sql', 'V[0-9]*__*.java', 'V[0-9]*__*.kt', '[0-9]*_*.up.sql'],
  },
]

/** '' for those in Python, which have no order but what they name. */
function numberOf(file: string): string {
  const [, ofFlyway, number = ''] = /^(?:V([\d._]+?)__|(\d+)_.*\.sql$)/.exec(posix.basename(file)) ?? []
  return ofFlyway?.replaceAll('_', '.') ?? number
}

const { compare } = new Intl.Collator('en', { numeric: true })

/**
 * The folders to which both branches have added migrations since they parted, unless the own ones have higher numbers: a
 * database refuses the same number twice, and refuses or skips one that is lower than its last.
 */
export async function partedMigrations(dir: string, own: string, target: string): Promise<string[]> {
  const addedTo = async (branch: string, since: string) => {
    const diff = ['diff', '--name-only', '--no-renames', '--no-relative', '--diff-filter=A', '-z']
    const lists = MIGRATIONS.map(({ which, places }) => {
      const search = [...diff, ...which, `${since}...${branch}`, '--', ...places.map((place) => `:(glob)**/${place}`)]
      // It fails where they have no commit in common.
      return gitList(dir, ['--no-literal-pathspecs', ...search]).catch((): string[] => [])
    })
    return (await Promise.all(lists)).flat()
  }
  const ours = await addedTo(own, target)
  // Most changes bring none, and need no search among what others have done.
  if (ours.length === 0) return []
  const theirs = await addedTo(target, own)
  const others = theirs.filter((file) => !ours.includes(file))
  const comesLate = (file: string) =>
    others.some(
      (other) => posix.dirname(other) === posix.dirname(file) && compare(numberOf(file), numberOf(other)) <= 0,
    )
  const late = ours.filter((file) => !theirs.includes(file) && comesLate(file))
  return [...new Set(late.map((file) => posix.dirname(file)))]
}

/** For agents. */
export const HOW_TO_JOIN_MIGRATIONS =
  'Alembic: alembic merge heads; Django: manage.py makemigrations --merge --noinput; Flyway, goose, golang-migrate: переименуй свои новые, чтобы их номера были больше всех чужих; если они меняют одно и то же, сначала согласуй их'

/**
 * For an agent whose work conflicts in these files. A database carries out no Drizzle migration that is older than its last one,
 * and says nothing of it.
 */
export const howToJoinDrizzle = (files: readonly string[]): string =>
  files.some((file) => /(?:^|\/)meta\/_journal\.json$/.test(file))
    ? 'Свою миграцию Drizzle рядом с чужими не оставляй: если она старше, база молча её пропустит. Возьми в папке meta чужие файлы, свою миграцию удали и создай заново (drizzle-kit generate), а написанное в ней вручную перенеси.'
    : ''
