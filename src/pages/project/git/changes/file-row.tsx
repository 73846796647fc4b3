import { baseName } from '#pages/kit/format'
import { tip } from '#pages/kit/ui'
import type { ChangedFile, FileStatus } from '#shared/project/git'

const STATUSES: Record<FileStatus, { letter: string; title: string }> = {
  modified: { letter: 'M', title: 'Изменён' },
  added: { letter: 'A', title: 'Добавлен' },
  deleted: { letter: 'D', title: 'Удалён' },
  renamed: { letter: 'R', title: 'Переименован' },
  copied: { letter: 'C', title: 'Скопирован' },
  untracked: { letter: '?', title: 'Новый (не под git)' },
  conflict: { letter: '!', title: 'Конфликт слияния' },
}

/** A repository inside of this one, whose own files have changed. */
export const ownRepository = ({ path, changedInside }: ChangedFile): boolean => changedInside || path.endsWith('/')
export const OWN_REPOSITORY = 'Это отдельный репозиторий: его изменения коммитятся в нём самом'

export const FILE_ROW_HEIGHT = 28

export const LineCounts = ({ add = 0, del = 0 }: Pick<ChangedFile, 'add' | 'del'>) => (
  <>
    {add > 0 && <ins>+{add}</ins>} {del > 0 && <del>−{del}</del>}
  </>
)

export function FileRow({ file, selected, onClick }: { file: ChangedFile; selected: boolean; onClick(): void }) {
  const { path, status, staged, unstaged, renamedFrom, binary } = file
  const { letter, title } = STATUSES[status]
  const name = baseName(path)
  const where = staged ? ` · в индексе${unstaged ? ' и в рабочей копии' : ''}` : ''
  return (
    <button
      type="button"
      className="ui-item changes-file"
      aria-pressed={selected}
      onClick={onClick}
      {...tip(`${title}${where}\n${path}`)}
    >
      <b data-status={status} data-staged={staged || undefined}>
        {letter}
      </b>
      <span className="changes-path">
        <span>{path.slice(0, path.lastIndexOf(name))}</span>
        <span>
          {name}
          {renamedFrom && ` ← ${baseName(renamedFrom)}`}
        </span>
      </span>
      <span className="changes-counts">{binary ? 'bin' : <LineCounts {...file} />}</span>
    </button>
  )
}
