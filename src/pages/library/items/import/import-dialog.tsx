import { useEffect, useRef, useState } from 'react'
import { Button, Dialog, Hint, Notice, TextArea, Toggle } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { ImportCheck, ImportView, SkillAgent } from '#shared/library/items'
import { programOptions, programsWith } from '#shared/programs/harness'
import { CandidateRow } from './candidate-row.tsx'

/** A pause in typing this long starts the look at the text. */
const PARSE_DELAY_MS = 250

const PLACEHOLDER = `Вставьте что угодно:
• https://github.com/owner/repo — скилл
• npx skills add owner/repo · claude mcp add … · codex mcp add …
• JSON с "mcpServers" из Cursor или Claude Desktop`

const PROGRAMS = programOptions('skillsReach')

interface Found {
  /** Tells this list from the next, whose candidates have the same keys. */
  id: number
  items: readonly ImportView[]
  notes: readonly string[]
  /** The places that were searched; only after a scan. */
  checked?: readonly ImportCheck[]
}

const NOTHING: Found = { id: 0, items: [], notes: [] }

const scanReport = (checked: readonly ImportCheck[]): string =>
  checked.map(({ app, error, found }) => `${app}: ${error ?? found}`).join(' · ') ||
  'Конфигов MCP в других программах не нашлось'

interface ImportDialogProps {
  /** `added`: the servers that Claude Code got. */
  close(added: readonly string[]): void
  onSearch(text: string): void
}

/** Adds servers from whatever the user pastes, or from the other programs on the computer. */
export function ImportDialog({ close, onSearch }: ImportDialogProps) {
  const [text, setText] = useState('')
  const [found, setFound] = useState(NOTHING)
  const [targets, setTargets] = useState<readonly SkillAgent[]>(programsWith('skillsReach'))
  const [error, setError] = useState('')
  const [looking, setLooking] = useState(false)
  const timer = useRef<number>(undefined)
  const looks = useRef(0)
  const added = useRef(new Set<string>())
  useEffect(() => () => clearTimeout(timer.current), [])

  /** Only the newest look counts: a candidate is named by its key in the newest list of the main process. */
  async function look(ask: () => Promise<Partial<Found>> | undefined) {
    const id = ++looks.current
    setLooking(true)
    try {
      const answer = await ask()
      if (id !== looks.current) return
      setFound({ ...NOTHING, ...answer, id })
      setError('')
      // What was found elsewhere belongs to no text.
      if (answer?.checked) setText('')
    } catch (failure) {
      if (id === looks.current) setError(messageOf(failure))
    }
    if (id === looks.current) setLooking(false)
  }

  function type(next: string) {
    setText(next)
    clearTimeout(timer.current)
    // What is shown belongs to another text now.
    looks.current++
    setLooking(next.trim() !== '')
    if (next.trim()) timer.current = window.setTimeout(look, PARSE_DELAY_MS, () => yelto.libraryImportParse(next))
    else if (!found.checked) setFound(NOTHING)
  }

  function scan() {
    clearTimeout(timer.current)
    setError('')
    void look(() => yelto.libraryImportScan())
  }

  const finish = () => close([...added.current])
  const search = (query: string) => {
    onSearch(query)
    finish()
  }

  return (
    <Dialog title="Добавить по ссылке, команде или конфигу" width={720} sticky onClose={finish}>
      <div className="lib-stack">
        <TextArea
          label="Ссылка, команда или конфиг"
          className="lib-code"
          rows={5}
          autoFocus
          placeholder={PLACEHOLDER}
          value={text}
          onChange={type}
        />
        <div className="lib-import-bar">
          <Button icon="search" onClick={scan}>
            Найти у меня в Claude Desktop, Cursor, VS Code, Codex…
          </Button>
          {PROGRAMS.map(({ value: id, label }) => (
            <Toggle
              key={id}
              label={label}
              checked={targets.includes(id)}
              // In the order of the programs, whichever was ticked first.
              onChange={(on) =>
                setTargets(
                  PROGRAMS.map(({ value }) => value).filter((one) => (one === id ? on : targets.includes(one))),
                )
              }
            />
          ))}
        </div>
        {found.checked && <Hint>{scanReport(found.checked)}</Hint>}
        {error && <Notice kind="fail">{error}</Notice>}
        {found.notes.map((note) => (
          <Hint key={note}>{note}</Hint>
        ))}
        {found.items.length > 0 && (
          <ul className="lib-candidates">
            {found.items.map((view) => (
              <CandidateRow
                key={`${found.id}/${view.key}`}
                view={view}
                targets={targets}
                disabled={looking}
                onSearch={search}
                onAdded={(name) => added.current.add(name)}
              />
            ))}
          </ul>
        )}
      </div>
    </Dialog>
  )
}
