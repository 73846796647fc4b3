import { useCallback, useState } from 'react'
import { askUser, Badge, Button, Notice, Toggle, tip, useLoad } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { folderKey, messageOf } from '#shared/base'
import { isTaskWorktree, namedFiles, type WorktreeItem, type WorktreeRemoval } from '#shared/project/git'
import { type Owner, ownersOf } from './owners.ts'

/** The programs of closed panes need a moment to let go of the folder. */
const PANES_END_MS = 500
const REFUSED = 'Не удалось удалить worktree.'

/** What goes with a worktree and is nowhere else. */
interface Losses {
  files: string[]
  commits: string[]
}

function removalQuestion(
  { path, branch }: WorktreeItem,
  owner: Owner | undefined,
  deleteBranch: boolean,
  lost: Losses | undefined,
): string {
  const lines = [
    `Удалить рабочую копию ${path}?`,
    ...(owner ? [[owner.name, owner.state].filter(Boolean).join(', ')] : []),
    '',
    'Вместе с ней удалятся игнорируемые git файлы этой папки (.env, локальные базы, node_modules), а терминалы в ней закроются.',
  ]
  if (deleteBranch && branch) {
    lines.push(`Ветка ${branch} удалится, только если она уже слита или целиком отправлена на сервер; иначе останется.`)
  }
  if (!lost) {
    const unknown = 'Есть ли в ней незакоммиченные файлы и коммиты вне веток, узнать не удалось.'
    lines.push('', `${unknown} Если есть, они пропадут безвозвратно.`)
    return lines.join('\n')
  }
  const { files, commits } = lost
  if (files.length > 0) {
    lines.push('', `Безвозвратно пропадут незакоммиченные файлы (${files.length}): ${namedFiles(files)}`)
  }
  if (commits.length > 0) {
    lines.push('', `Безвозвратно пропадут коммиты вне веток (${commits.length}): ${namedFiles(commits)}`)
  }
  return lines.join('\n')
}

/** Nothing: it is not known. */
async function changedFiles(path: string): Promise<string[] | undefined> {
  const status = await yelto.gitStatus(path).catch(() => undefined)
  return status && !status.error ? status.files.map((file) => file.path) : undefined
}

/** Nothing: it is not known. Throws what the removal would be refused for. */
async function lostWith(root: string, order: WorktreeRemoval): Promise<Losses | undefined> {
  const check = await yelto.gitCheckRemoval(root, order)
  if (!check?.ok) throw new Error(check?.error || REFUSED)
  // Without force nothing may be lost.
  if (!order.force) return { files: [], commits: [] }
  const hidden = yelto.gitHiddenWork(order.path).then(
    (files) => files ?? [],
    () => undefined,
  )
  const [changed, others] = await Promise.all([changedFiles(order.path), hidden])
  return changed && others && check.commits && { files: [...changed, ...others], commits: check.commits }
}

const isWithin = (now: Losses, told: Losses) =>
  now.files.every((file) => told.files.includes(file)) && now.commits.every((commit) => told.commits.includes(commit))

interface ExistingWorktreesProps {
  root: string
  /** where the application puts its worktrees */
  ownFolder: string
  items: readonly WorktreeItem[]
  onRemoved(): unknown
  onClosePanesAt(path: string): number
  /** Opens a pane that goes on with the work of a closed one. */
  onContinue(place: NonNullable<Owner['leftIn']>): void
}

/** The panes of all workspaces: the copy may belong to another one of the same project. */
const titleOf = (paneId: string) => findPane(useStore.getState().workspaces, paneId)?.pane.title

/** The end of the list lies under the dialog's buttons. */
const intoView = (element: HTMLElement | null) => element?.scrollIntoView?.({ block: 'center' })

export function ExistingWorktrees(props: ExistingWorktreesProps) {
  const { root, ownFolder, items, onRemoved, onClosePanesAt, onContinue } = props
  // Without it the rows are as git names them.
  const owners = useLoad(useCallback(() => ownersOf(items, titleOf), [items])).value
  const [deleteBranch, setDeleteBranch] = useState(false)
  const [notice, setNotice] = useState('')
  const [removing, setRemoving] = useState<string>()
  const [failure, setFailure] = useState<{ path: string; text: string }>()

  async function isConfirmed(item: WorktreeItem, order: WorktreeRemoval, lost: Losses | undefined): Promise<boolean> {
    const text = removalQuestion(item, owners?.get(item.path), deleteBranch, lost)
    if (!(await askUser({ text, confirm: 'Удалить', danger: true }))) return false
    // An agent may have written more while the question was open.
    const now = await lostWith(root, order)
    return !lost || (now && isWithin(now, lost)) || isConfirmed(item, order, now)
  }

  /** Throws what the row is to show. */
  async function remove(item: WorktreeItem, force: boolean) {
    const { path, branch } = item
    if (isTaskWorktree(path, branch)) {
      throw new Error(
        `Это копия задачи: её убирает сама задача («Задачи» → очистка), иначе задача сломается. Если задачи больше нет, например вместе с её профилем, уберите копию в терминале: git worktree remove "${path}"`,
      )
    }
    if (!force) {
      // Without the list git itself still refuses to drop changes unasked.
      const changed = (await changedFiles(path)) ?? []
      if (changed.length > 0) {
        throw new Error(
          `В копии есть незакоммиченные изменения (${changed.length}). Закоммитьте их или удалите принудительно.`,
        )
      }
    }
    const order = { path, branch: branch || undefined, deleteBranch, force }
    if (!(await isConfirmed(item, order, await lostWith(root, order)))) return
    if (onClosePanesAt(path) > 0) await new Promise((resolve) => setTimeout(resolve, PANES_END_MS))
    const result = await yelto.gitRemoveWorktree(root, order)
    if (!result?.ok) throw new Error(result?.error || REFUSED)
    if (deleteBranch && branch && !result.branchDeleted) {
      setNotice(
        `Ветка ${branch} оставлена: в ней есть коммиты, которых нет ни в слитых ветках, ни на сервере. Удалите её вручную, если она не нужна.`,
      )
    }
    await onRemoved()
  }

  async function removeRow(item: WorktreeItem, force: boolean) {
    setFailure(undefined)
    setNotice('')
    setRemoving(item.path)
    await remove(item, force).catch((error: unknown) => setFailure({ path: item.path, text: messageOf(error) }))
    setRemoving(undefined)
  }

  // The notice may be about the last worktree that there was.
  if (items.length === 0 && !notice) return null
  return (
    <section className="worktrees-list" aria-label="Существующие worktree">
      <header>
        <h3>
          Существующие worktree <Badge>{items.length}</Badge>
        </h3>
        <Toggle label="удалять ветку" checked={deleteBranch} onChange={setDeleteBranch} />
      </header>
      {notice && <Notice kind="warn">{notice}</Notice>}
      {items.map((item) => {
        const owner = owners?.get(item.path)
        const { leftIn } = owner ?? {}
        return (
          <article key={item.path} className="worktrees-box">
            <div>
              {owner && (
                <p>
                  <b>{owner.name}</b> {owner.state}
                </p>
              )}
              <code>
                {folderKey(item.path).startsWith(`${folderKey(ownFolder)}/`) && '🌿 '}
                {item.branch || '(detached)'}
              </code>
            </div>
            <div className="worktrees-actions">
              {leftIn && (
                <Button
                  size="small"
                  onClick={() => onContinue(leftIn)}
                  {...tip('Открыть окно, которое продолжит работу в этой копии')}
                >
                  Продолжить
                </Button>
              )}
              <Button
                size="small"
                disabled={removing === item.path}
                onClick={() => removeRow(item, false)}
                {...tip('Удалить worktree (и ветку, если включено)')}
              >
                {removing === item.path ? '…' : '🗑 Удалить'}
              </Button>
            </div>
            <small {...tip(item.path)}>{item.path}</small>
            {failure?.path === item.path && (
              <>
                <p role="alert" ref={intoView}>
                  {failure.text}
                </p>
                {!isTaskWorktree(item.path, item.branch) && (
                  <Button
                    size="small"
                    kind="danger"
                    onClick={() => removeRow(item, true)}
                    {...tip('Удалить даже с незакоммиченными/неотслеживаемыми файлами')}
                  >
                    Удалить принудительно
                  </Button>
                )}
              </>
            )}
          </article>
        )
      })}
    </section>
  )
}
