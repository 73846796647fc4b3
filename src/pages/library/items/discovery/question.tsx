import { Button, Field, Hint, TextArea, TextInput, Toggle } from '#pages/kit/ui'
import type { CatalogSource } from '#shared/library/items'
import { itemName } from '../catalog/item.ts'
import type { DiscoverySteps } from './use-discovery.ts'

const SHORTEST = { question: 3, external: 2 }
const MOST_CHOSEN = 5

const SOURCES: readonly [source: CatalogSource, name: string][] = [
  ['network', 'сервер'],
  ['disk', 'локальный кэш'],
  ['bundled', 'сборка приложения'],
]

/** The answer names the catalog's source first; a note on the registry may follow. */
function sourceText(source: string): string {
  const [key, name] = SOURCES.find(([each]) => source.startsWith(each)) ?? ['', '']
  return name + source.slice(key.length).replace(/\.$/, '')
}

/** What is needed, what was found, and what of it is to be tried in which order. */
export function Question({ discovery }: { discovery: DiscoverySteps }) {
  const { question, ask, found, search, chosen, toggle, plan, prepare, isRunning, journal } = discovery
  const { root, query, external, externalQuery } = question
  const isAsked =
    query.trim().length >= SHORTEST.question && (!external || externalQuery.trim().length >= SHORTEST.external)
  const candidates = found?.candidates ?? []
  const inOrder = chosen.flatMap((id) => candidates.filter(({ item }) => item.id === id))

  return (
    <>
      <Field label="Папка проекта">
        <TextInput label="Папка проекта" value={root} onChange={(next) => ask({ root: next })} />
      </Field>
      <Field label="Какая возможность нужна?">
        <TextArea
          label="Какая возможность нужна?"
          rows={2}
          autoFocus
          placeholder="Например: проверить интерфейс в браузере"
          value={query}
          onChange={(next) => ask({ query: next })}
          onEnter={() => isAsked && !isRunning && search()}
        />
      </Field>
      {journal.registry && (
        <Toggle
          label={`Дополнительно искать в официальном MCP Registry (на ${journal.registry} уйдёт только отдельная фраза, не вопрос выше)`}
          checked={external}
          onChange={(on) => ask({ external: on })}
        />
      )}
      {external && (
        <Field label="Имя/тема для внешнего поиска латиницей, без секретов">
          <TextInput
            label="Имя/тема для внешнего поиска латиницей, без секретов"
            maxLength={100}
            placeholder="Например: playwright"
            value={externalQuery}
            onChange={(next) => ask({ externalQuery: next })}
            onEnter={() => isAsked && !isRunning && search()}
          />
        </Field>
      )}
      <Button
        icon="search"
        kind={found ? 'plain' : 'primary'}
        disabled={isRunning || (!isAsked && 'Сначала опишите, что нужно')}
        onClick={search}
      >
        Найти кандидатов
      </Button>

      {found && candidates.length === 0 && (
        <p>Подходящих кандидатов не нашлось — опишите задачу другими словами или включите поиск в MCP Registry.</p>
      )}
      {candidates.length > 0 && (
        <div className="ui-card">
          {candidates.map(({ item, automatic, reason }) => {
            const isChosen = chosen.includes(item.id)
            return (
              <Toggle
                key={item.id}
                label={`${itemName(item)} — ${reason}`}
                checked={isChosen}
                disabled={isRunning || !automatic || (!isChosen && chosen.length === MOST_CHOSEN)}
                onChange={(on) => toggle(item.id, on)}
              />
            )
          })}
        </div>
      )}
      {found && (
        <Hint>
          Источник каталога: {sourceText(found.source)}. Сопоставление по названию, тегам и описанию; это не оценка
          качества модели.
        </Hint>
      )}
      {inOrder.length > 0 && (
        <>
          <div>
            Порядок проверок — порядок выбора:
            <ol className="discovery-list">
              {inOrder.map(({ item }) => (
                <li key={item.id}>{itemName(item)}</li>
              ))}
            </ol>
          </div>
          <Button
            kind={plan ? 'plain' : 'primary'}
            disabled={isRunning || (!root.trim() && 'Сначала выберите проект')}
            onClick={prepare}
          >
            Подготовить точный план
          </Button>
        </>
      )}
    </>
  )
}
