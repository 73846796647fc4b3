import { useCallback, useMemo, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { knows, ofApplication } from '#pages/kit/system'
import { Button, Field, Hint, Notice, Progress, Segmented, TextInput, useLoad } from '#pages/kit/ui'
import { messageOf, plural } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { MAX_WORKTREES, WORKTREE_PREFIX, type WorkspaceGitInfo, worktreeBranch } from '#shared/project/git'
import type { PaneKind } from '#shared/window/state'
import { ExistingWorktrees } from './existing-worktrees.tsx'
import './worktrees.css'

const AGENTS = [
  { value: 'claude', label: HARNESS_CAPS.claude.label },
  { value: 'shell', label: '⌨ Терминал' },
  { value: 'codex', label: HARNESS_CAPS.codex.label },
] as const
const PREVIEWED = 4

export interface WorktreeProps {
  root: string
  onClose(): void
  onCreate(agent: PaneKind, items: { cwd: string; title: string }[]): void
  /** Closes the panes that work in the folder; answers how many. */
  onClosePanesAt(path: string): number
}

const countOf = (typed: string | null) => Math.max(1, Math.min(MAX_WORKTREES, Math.trunc(Number(typed)) || 1))

function lastChoices() {
  const count = ofApplication.read('yelto.worktree.count')
  return {
    count: countOf(count) === Number(count) ? Number(count) : 3,
    agent: AGENTS.find(({ value }) => value === ofApplication.read('yelto.worktree.agent'))?.value ?? 'claude',
    prefix: ofApplication.read('yelto.worktree.prefix') || WORKTREE_PREFIX,
  }
}

function preview(prefix: string, count: number): string {
  const names = Array.from({ length: Math.min(count, PREVIEWED) }, (_, at) => worktreeBranch(prefix, at + 1))
  return [...names, ...(count > PREVIEWED ? ['…'] : [])].join(', ')
}

const promiseFor = (count: number) =>
  count === 1
    ? 'Создастся 1 терминал в своём worktree.'
    : `Создадутся ${count} ${plural(count, 'терминал', 'терминала', 'терминалов')}, каждый в своём worktree.`

export function WorktreeForm({ root, onClose, onCreate, onClosePanesAt }: WorktreeProps) {
  const facts = useLoad(useCallback(() => yelto.gitInfo(root), [root]))
  const list = useLoad(useCallback(() => yelto.gitListWorktrees(root), [root]))
  const [{ count, agent, prefix }, setChoices] = useState(lastChoices)
  const choose = (change: Partial<ReturnType<typeof lastChoices>>) => setChoices((now) => ({ ...now, ...change }))
  /** The field stays empty until the next digit, which would else join the number that an empty one stands for. */
  const [emptied, setEmptied] = useState(false)
  const [creating, setCreating] = useState(false)
  const [error, setError] = useState('')
  const info = facts.value
  const linked = useMemo(() => list.value?.items.filter(({ isMain }) => !isMain) ?? [], [list.value])
  const usable = info?.repo && info.hasCommits

  async function submit() {
    if (!usable || creating || !knows('gitCreateWorktrees')) return
    setCreating(true)
    setError('')
    ofApplication.write('yelto.worktree.count', String(count))
    ofApplication.write('yelto.worktree.agent', agent)
    ofApplication.write('yelto.worktree.prefix', prefix)
    try {
      const { ok, created, error: reason } = await yelto.gitCreateWorktrees(root, { count, prefix: prefix.trim() })
      const items = created.map(({ terminalCwd, branch }) => ({ cwd: terminalCwd, title: baseName(branch) }))
      if (items.length > 0) onCreate(agent, items)
      if (ok && !reason) return onClose()
      const made = items.length > 0 ? `Создано ${items.length} из ${count}. ` : ''
      setError(made + (reason || 'Не все worktree удалось создать.'))
      void list.reload()
    } catch (failure) {
      setError(messageOf(failure))
    }
    setCreating(false)
  }

  return (
    <>
      <p className="worktrees-box">
        <b>Что это.</b> Worktree — это отдельная рабочая копия проекта в своей папке и со своей веткой. Создайте
        несколько — и каждый терминал будет работать в своей копии <b>параллельно</b>, не конфликтуя с другими
        (например, разные агенты пилят разные задачи). Репозиторий и история git общие, а файлы и текущая ветка у каждой
        копии свои.
      </p>
      {facts.loading && <Progress>Проверяю репозиторий…</Progress>}
      {facts.error && <Notice kind="fail">Не удалось проверить репозиторий: {facts.error}</Notice>}
      {info && <Facts {...info} reload={facts.reload} />}
      {info?.repo && (
        <>
          <div className="worktrees-choices">
            <Field label="Сколько worktree">
              <TextInput
                label="Сколько worktree"
                type="number"
                min={1}
                max={MAX_WORKTREES}
                value={emptied ? '' : String(count)}
                onChange={(typed) => {
                  setEmptied(!typed)
                  choose({ count: countOf(typed) })
                }}
                onBlur={() => setEmptied(false)}
                onFocus={({ target }) => target.select()}
                onWheel={({ currentTarget }) => currentTarget.blur()}
                onEnter={submit}
              />
            </Field>
            <Field label="Что запустить в каждом">
              <Segmented
                label="Что запустить в каждом"
                value={agent}
                options={AGENTS}
                onChange={(chosen) => choose({ agent: chosen })}
              />
            </Field>
          </div>
          <Field label="Префикс веток" hintText={`Будут созданы ветки: ${preview(prefix, count)}`}>
            <TextInput
              label="Префикс веток"
              className="worktrees-prefix"
              placeholder={WORKTREE_PREFIX}
              value={prefix}
              onChange={(typed) => choose({ prefix: typed })}
              onEnter={submit}
            />
          </Field>
          {error && <Notice kind="fail">{error}</Notice>}
          <ExistingWorktrees
            root={root}
            ownFolder={info.worktreesDir ?? ''}
            items={linked}
            onRemoved={list.reload}
            onClosePanesAt={onClosePanesAt}
            onContinue={(place) => {
              onCreate(agent === 'shell' ? 'claude' : agent, [place])
              onClose()
            }}
          />
        </>
      )}
      <footer className="worktrees-footer">
        <Hint>{usable && promiseFor(count)}</Hint>
        <Button disabled={creating} onClick={onClose}>
          Закрыть
        </Button>
        <Button
          kind="primary"
          disabled={creating || facts.loading || (!usable && 'Нужен репозиторий хотя бы с одним коммитом')}
          onClick={submit}
        >
          {creating ? 'Создаю…' : `Создать ${count}`}
        </Button>
      </footer>
    </>
  )
}

function Facts({ repo, toplevel, branch, worktreesDir, message, reload }: WorkspaceGitInfo & { reload(): void }) {
  if (!repo) {
    return (
      <Notice kind="fail" action={{ label: 'Проверить снова', run: reload }}>
        {message || 'Папка воркспейса не является git-репозиторием.'}
      </Notice>
    )
  }
  return (
    <>
      <div className="worktrees-box">
        <p>
          Репозиторий: <code>{toplevel}</code>
        </p>
        <p>
          Текущая ветка: <code>{branch}</code> · базируемся от HEAD
        </p>
        <p>
          Worktree лягут в: <code>{worktreesDir}</code>
        </p>
      </div>
      {message && <Notice kind="warn">{message}</Notice>}
    </>
  )
}
