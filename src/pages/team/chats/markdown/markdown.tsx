// biome-ignore-all lint/suspicious/noArrayIndexKey: a text only grows at its end, so the place is what identifies a part
import { createElement, memo, type ReactNode } from 'react'
import { type Block, type Inline, parseMarkdown } from '#shared/programs/markdown'
import { splitMarkdownChunks } from './chunks.ts'
import { CodeBlock } from './code-block.tsx'
import { Link } from './link.tsx'
import { inPieces } from './long-text.tsx'
import './markdown.css'

function renderInline(node: Inline, key: number): ReactNode {
  switch (node.kind) {
    case 'text':
      return inPieces(node.text)
    case 'code':
      return <code key={key}>{node.text}</code>
    case 'br':
      return <br key={key} />
    case 'link':
      return (
        <Link key={key} href={node.href}>
          {node.children.map(renderInline)}
        </Link>
      )
    default:
      return <node.kind key={key}>{node.children.map(renderInline)}</node.kind>
  }
}

const renderRow = (Cell: 'th' | 'td', cells: Inline[][], key?: number) => (
  <tr key={key}>
    {cells.map((cell, column) => (
      <Cell key={column}>{cell.map(renderInline)}</Cell>
    ))}
  </tr>
)

function renderBlock(block: Block, key: number): ReactNode {
  switch (block.kind) {
    case 'p':
      return <p key={key}>{block.children.map(renderInline)}</p>
    case 'h': {
      // The first two levels are the screen's own.
      const tag = `h${Math.min(block.level + 2, 6)}`
      return createElement(tag, { key }, block.children.map(renderInline))
    }
    case 'code':
      return <CodeBlock key={key} lang={block.lang} text={block.text} />
    case 'list': {
      const items = block.items.map((blocks, index) => <li key={index}>{blocks.map(renderBlock)}</li>)
      return block.ordered ? createElement('ol', { key, start: block.start }, items) : <ul key={key}>{items}</ul>
    }
    case 'quote':
      return <blockquote key={key}>{block.blocks.map(renderBlock)}</blockquote>
    case 'table':
      return (
        <div key={key} className="md-table">
          <table>
            <thead>{renderRow('th', block.head)}</thead>
            <tbody>{block.rows.map((cells, index) => renderRow('td', cells, index))}</tbody>
          </table>
        </div>
      )
    case 'hr':
      return <hr key={key} />
  }
}

const Chunk = memo(function Chunk({ text }: { text: string }) {
  return parseMarkdown(text).map(renderBlock)
})

/** What an agent wrote. Markup tags in it are text. */
export const Markdown = memo(function Markdown({ text, className = '' }: { text: string; className?: string }) {
  return (
    <div className={`md ${className}`}>
      {splitMarkdownChunks(text).map((chunk, index) => (
        <Chunk key={index} text={chunk} />
      ))}
    </div>
  )
})
