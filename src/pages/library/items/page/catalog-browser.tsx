import { memo, useDeferredValue, useMemo } from 'react'
import { Button, EmptyState, List, Picker, Progress, TextInput } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import type { CatalogItem } from '#shared/library/items'
import { programOptions } from '#shared/programs/harness'
import { categoryIcon, categoryName } from '../catalog/item.ts'
import { byPopularity, categoriesOf, type Filter, findItems } from '../catalog/search.ts'
import { LibraryCard } from './card.tsx'
import type { LibraryFilter } from './use-filter.ts'

const AGENTS = [{ value: 'all', label: 'Все' }, ...programOptions('skillsReach'), { value: 'yelto', label: 'ЙелтоКод' }]

/** These cards follow each key of a search at once, those below them a moment later. */
const SCREENFUL = 30

interface CatalogBrowserProps {
  items: readonly CatalogItem[]
  /** In the order of their chips. */
  categories: readonly string[]
  loading: boolean
  installed: readonly string[]
  tab: Filter['type']
  filter: LibraryFilter
  onChange(change: Partial<LibraryFilter>): void
  onMore(): void
  onOpen(item: CatalogItem): void
}

/** The search, its filters and the cards that pass them. */
export function CatalogBrowser(props: CatalogBrowserProps) {
  const { items, categories, loading, installed, tab, filter, onChange, onMore, onOpen } = props
  const { agent, category, query, limit } = filter
  const chips = useMemo(() => categoriesOf(items, categories, tab), [items, categories, tab])

  return (
    <>
      <div className="lib-filters">
        <TextInput
          label="Поиск"
          type="search"
          className="lib-search"
          placeholder="Поиск по названию и описанию…"
          value={query}
          onChange={(query) => onChange({ query })}
        />
        <div className="lib-agents">
          Совместимость{' '}
          <Picker label="Совместимость" value={agent} options={AGENTS} onChange={(agent) => onChange({ agent })} />
        </div>
      </div>
      <fieldset className="lib-chips" aria-label="Категория">
        <Button size="small" aria-pressed={!category} onClick={() => onChange({ category: '' })}>
          Все
        </Button>
        {chips.map((id) => (
          <Button
            key={id}
            size="small"
            icon={categoryIcon(id)}
            aria-pressed={id === category}
            onClick={() => onChange({ category: id === category ? '' : id })}
          >
            {categoryName(id)}
          </Button>
        ))}
      </fieldset>
      {loading ? (
        <Progress>Загружаем каталог…</Progress>
      ) : (
        <Cards
          items={items}
          type={tab}
          agent={agent}
          category={category}
          query={query}
          limit={limit}
          installed={installed}
          onOpen={onOpen}
          onMore={onMore}
        />
      )}
    </>
  )
}

interface CardsProps extends Filter, Pick<CatalogBrowserProps, 'items' | 'installed' | 'onOpen' | 'onMore'> {
  limit: number
}

const Cards = memo(function Cards(props: CardsProps) {
  const { items, type, agent, category, query, limit, installed, onOpen, onMore } = props
  const sorted = useMemo(() => byPopularity(items), [items])
  const ids = useMemo(() => new Set(installed), [installed])
  const found = useMemo(
    () => findItems(sorted, { type, agent, category, query }, ids),
    [sorted, type, agent, category, query, ids],
  )

  const later = useDeferredValue(found)
  const shown = [...found.slice(0, SCREENFUL), ...later.slice(SCREENFUL, Math.min(limit, found.length))]

  if (found.length === 0) {
    return (
      <EmptyState
        icon="search"
        title="Ничего не нашлось"
        actions={
          type === 'extension' && (
            <Button onClick={() => openSettings('extensions')}>Установить из файла или папки</Button>
          )
        }
      >
        Попробуйте другое слово или снимите фильтры: категорию и совместимость.
      </EmptyState>
    )
  }
  return (
    <>
      <List grid label="Каталог" className="lib-grid">
        {shown.map((item, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a card that gets another item costs a fraction of a new one
          <LibraryCard key={place} item={item} installed={ids.has(item.id)} onOpen={onOpen} />
        ))}
      </List>
      {found.length > limit && (
        <Button className="lib-more" onClick={onMore}>
          Показать ещё · {limit} из {found.length}
        </Button>
      )}
    </>
  )
})
