import { memo, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Badge, tip } from '#pages/kit/ui'
import type { CatalogItem } from '#shared/library/items'
import {
  categoryName,
  itemName,
  monogram,
  monogramHue,
  popularityLabel,
  requireBadges,
  ru,
  typeLabel,
} from '../catalog/item.ts'

/** More would not fit beside the type and the category. */
const SHOWN_REQUIREMENTS = 2

/** The item's picture, or its letters on a colour of its own. */
export function ItemIcon({ item }: { item: CatalogItem }) {
  const { icon } = item
  const [broken, setBroken] = useState<string>()
  if (icon && icon !== broken) {
    return <img className="lib-icon" src={icon} alt="" draggable={false} onError={() => setBroken(icon)} />
  }
  return (
    <span className="lib-icon" style={{ '--hue': monogramHue(item.id) } as React.CSSProperties} aria-hidden>
      {monogram(itemName(item))}
    </span>
  )
}

/** A tick would read as "installed". */
export const Verified = ({ title }: { title: string }) => (
  <span className="lib-verified" {...tip(title)}>
    <Icon name="shield" size={13} title={title} />
  </span>
)

interface LibraryCardProps {
  item: CatalogItem
  installed: boolean
  onOpen(item: CatalogItem): void
}

export const LibraryCard = memo(function LibraryCard({ item, installed, onOpen }: LibraryCardProps) {
  const name = itemName(item)
  return (
    <button
      type="button"
      className="ui-card lib-card"
      {...tip(`${name} · ${item.vendor?.name ?? ''}`)}
      onClick={() => onOpen(item)}
    >
      <span className="lib-card-head">
        <ItemIcon item={item} />
        <b className="ui-label">{name}</b>
        {item.vendor?.verified && <Verified title="Официальный сервер или скилл проверенного автора" />}
        {installed && (
          <span className="lib-installed" role="img" aria-label="Уже установлено" {...tip('Уже установлено')}>
            ●
          </span>
        )}
      </span>
      <span className="lib-card-text ui-clamp">{ru(item.summary)}</span>
      <span className="lib-card-foot">
        <Badge>{typeLabel(item)}</Badge>
        <small className="ui-label">{categoryName(item.category)}</small>
        {requireBadges(item)
          .slice(0, SHOWN_REQUIREMENTS)
          .map(({ label, title }) => (
            <span key={label} {...tip(title)}>
              <Badge>{label}</Badge>
            </span>
          ))}
        <small className="lib-popularity" {...tip('Приблизительная популярность')}>
          {popularityLabel(item)}
        </small>
      </span>
    </button>
  )
})
