import { baseName } from '#pages/kit/format'
import { tip } from '#pages/kit/ui'
import { inWrittenOrder } from '#shared/base'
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

/** The diff takes most of the list's room, and with it the row that was clicked. */
const keepInView = (row: HTMLElement) => requestAnimationFrame(() => row.scrollIntoView({ block: 'nearest' }))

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
      onClick={({ currentTarget }) => {
        onClick()
        keepInView(currentTarget)
      }}
      {...tip(`${title}${where}\n${inWrittenOrder(path)}`)}
    >
      <b data-status={status} data-staged={staged || undefined}>
        {letter}
      </b>
      <span className="changes-path">
        <span>{inWrittenOrder(path.slice(0, path.lastIndexOf(name)))}</span>
        <span>
          {inWrittenOrder(name)}
          {renamedFrom && ` ← ${inWrittenOrder(baseName(renamedFrom))}`}
        </span>
      </span>
      <span className="changes-counts">{binary ? 'bin' : <LineCounts {...file} />}</span>
    </button>
  )
}
