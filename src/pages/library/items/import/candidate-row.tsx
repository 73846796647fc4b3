import type { ReactNode } from 'react'
import { useState } from 'react'
import { Button } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { ImportApplyResult, ImportCandidate, ImportServer, ImportView, SkillAgent } from '#shared/library/items'

type Candidate<Kind extends ImportCandidate['kind']> = Extract<ImportCandidate, { kind: Kind }>

interface RowProps {
  kind: string
  name: string
  /** Where the item was found. */
  from: string
  code?: string
  children: ReactNode
}

const Row = ({ kind, name, from, code, children }: RowProps) => (
  <li>
    <header>
      <span className="ui-label">
        {kind} · <b>{name}</b>
      </span>
      <small className="ui-label">{from}</small>
    </header>
    {code && <code>{code}</code>}
    {children}
  </li>
)

const commandOf = (server: ImportServer): string =>
  'url' in server ? `${server.type} ${server.url}` : [server.command, ...server.args].join(' ')

const environmentOf = (server: ImportServer): string =>
  'env' in server
    ? Object.entries(server.env ?? {})
        .map(([name, value]) => `${name}=${value}`)
        .join(' · ')
    : ''

interface ServerRowProps {
  view: ImportView
  candidate: Candidate<'mcp'>
  targets: readonly SkillAgent[]
  /** The list is about to change. */
  disabled: boolean
  onAdded(name: string): void
}

function ServerRow({ view, candidate, targets, disabled, onAdded }: ServerRowProps) {
  const { name, server, from, secretKeys } = candidate
  const [adding, setAdding] = useState(false)
  const [results, setResults] = useState<readonly ImportApplyResult[]>([])
  const environment = environmentOf(server)

  async function add() {
    setAdding(true)
    setResults([])
    const failed = (error: unknown) => [{ target: targets[0]!, ok: false, message: messageOf(error) }]
    const answers = (await yelto.libraryImportApply({ key: view.key, targets: [...targets] }).catch(failed)) ?? []
    setResults(answers)
    setAdding(false)
    if (answers.some(({ target, ok }) => ok && target === 'claude')) onAdded(name)
  }

  return (
    <Row kind="MCP" name={name} from={view.source ?? from} code={commandOf(server)}>
      {environment && <small>env: {environment}</small>}
      {secretKeys.length > 0 && (
        <small>Ключи ({secretKeys.join(', ')}) остаются на этом компьютере и попадут только в конфиг агента.</small>
      )}
      <div className="lib-candidate-actions">
        <Button
          kind="primary"
          size="small"
          disabled={adding || disabled || (targets.length === 0 && 'Сначала отметьте, каким агентам добавить')}
          onClick={add}
        >
          {adding ? 'Добавляю…' : 'Добавить'}
        </Button>
        {results.map(({ target, ok, message }) => (
          <span key={target} className={ok ? 'lib-done' : 'lib-fail'}>
            {message}
          </span>
        ))}
        {results.some(({ target, ok }) => ok && target === 'codex') && (
          <small>Открытые терминалы с Codex увидят сервер после перезапуска.</small>
        )}
      </div>
    </Row>
  )
}

interface SearchRowProps<Kind extends ImportCandidate['kind']> {
  candidate: Candidate<Kind>
  onSearch(query: string): void
}

function SkillRow({ candidate: { repo, ref, path, skill, from }, onSearch }: SearchRowProps<'skill'>) {
  const named = skill || path?.split('/').at(-1)
  const address = ['github.com', repo, ref && `tree/${ref}`, path].filter(Boolean).join('/')
  return (
    <Row kind="Скилл" name={named || repo} from={from} code={address}>
      <div className="lib-candidate-actions">
        <Button kind="primary" size="small" onClick={() => onSearch(named || (repo.split('/')[1] ?? repo))}>
          Найти в библиотеке
        </Button>
        <small>
          Установка — с проверкой и предпросмотром, как у любого скилла каталога. Если там его нет, дайте агенту эту
          ссылку и попросите установить скилл.
        </small>
      </div>
    </Row>
  )
}

const CatalogRow = ({ candidate: { slug, from }, onSearch }: SearchRowProps<'catalog'>) => (
  <Row kind="Из каталога" name={slug} from={from}>
    <div className="lib-candidate-actions">
      <Button kind="primary" size="small" onClick={() => onSearch(slug)}>
        Открыть в библиотеке
      </Button>
    </div>
  </Row>
)

interface CandidateRowProps {
  view: ImportView
  targets: readonly SkillAgent[]
  disabled: boolean
  /** Leads to the catalog, which installs with its own checks. */
  onSearch(query: string): void
  /** Claude Code got the server; those that run don't see it yet. */
  onAdded(name: string): void
}

/** One thing that was recognised in the text or found in another program. */
export function CandidateRow({ view, targets, disabled, onSearch, onAdded }: CandidateRowProps) {
  const { candidate } = view
  switch (candidate.kind) {
    case 'mcp':
      return <ServerRow view={view} candidate={candidate} targets={targets} disabled={disabled} onAdded={onAdded} />
    case 'skill':
      return <SkillRow candidate={candidate} onSearch={onSearch} />
    case 'catalog':
      return <CatalogRow candidate={candidate} onSearch={onSearch} />
  }
}
