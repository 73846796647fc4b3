import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { EditorView } from '@codemirror/view'
import { tags } from '@lezer/highlight'

const tint = (colour: string, percent: number) => `color-mix(in srgb, var(${colour}) ${percent}%, transparent)`

const frame = EditorView.theme({
  '&': { height: '100%', background: 'var(--pane)', color: 'var(--ink)', fontSize: 'var(--size-code)' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': {
    fontFamily: '"Cascadia Code", Consolas, var(--font-code)',
    fontVariantLigatures: 'none',
    lineHeight: '18px',
  },
  '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--accent)' },
  '.cm-gutters': { background: 'var(--pane)', color: 'var(--ink-3)', borderColor: 'var(--sep)' },
  '.cm-activeLine, .cm-activeLineGutter': { background: 'var(--hover)' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    background: tint('--accent', 30),
  },
  '.cm-selectionMatch, &.cm-focused .cm-matchingBracket': { background: 'var(--selected)' },
  '.cm-searchMatch': { background: tint('--warn', 25) },
  '.cm-searchMatch-selected': { background: tint('--warn', 50) },
  '.cm-foldPlaceholder': { background: 'var(--chip)', color: 'var(--ink-2)', border: 'none' },
  '.cm-panels, .cm-tooltip': { background: 'var(--composer)', color: 'var(--ink)', borderColor: 'var(--sep)' },
  '.cm-panels': { zIndex: 'var(--z-raised)', fontSize: 'var(--size-body)' },
  '.cm-tooltip-autocomplete ul li[aria-selected]': { background: 'var(--selected)', color: 'var(--ink)' },
  '.cm-textfield, .cm-button, .cm-button:active': {
    background: 'var(--chip)',
    border: '1px solid var(--block-stroke)',
    borderRadius: 'var(--radius)',
    fontSize: 'inherit',
  },
  '.cm-deletedChunk': { background: tint('--fail', 8) },
  '.cm-changedLine, .cm-insertedLine': { background: tint('--run', 8) },
  '.cm-deletedChunk .cm-chunkButtons button': {
    padding: '0 var(--space-2)',
    border: '1px solid var(--block-stroke)',
    borderRadius: 'var(--radius)',
    color: 'var(--ink)',
    font: 'var(--size-caption)/16px var(--font-ui)',
    '&[name=accept], &[name=reject]': { background: 'var(--chip)' },
  },
  '.cm-panel.cm-search': { padding: 'var(--space-1) 28px var(--space-1) var(--space-2)' },
  '.cm-panel.cm-search :is(.cm-textfield, .cm-button, label)': {
    margin: '2px var(--space-1) 2px 0',
    verticalAlign: 'middle',
  },
  '.cm-panel.cm-search :is(.cm-textfield, .cm-button)': { padding: '1px var(--space-2)' },
  '.cm-panel.cm-search .cm-textfield': { width: '150px' },
  '.cm-panel.cm-search label': {
    display: 'inline-flex',
    alignItems: 'center',
    gap: 'var(--space-1)',
    fontSize: 'var(--size-caption)',
  },
  '.cm-panel.cm-search label > input': { margin: 0 },
  '.cm-panel.cm-search [name=close]': { top: 'var(--space-2)', width: '24px', height: '24px', fontSize: '18px' },
})

/** A terminal's colour, drawn a little towards the text's so that it reads on the pane in every theme. */
const readable = (colour: string) => `color-mix(in srgb, var(${colour}) 80%, var(--ink))`

/** The widget's own colours are made for white paper. */
const syntax = HighlightStyle.define([
  { tag: [tags.keyword, tags.tagName, tags.link], color: readable('--accent') },
  { tag: [tags.string, tags.regexp, tags.inserted, tags.monospace], color: readable('--run') },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.escape], color: readable('--warn') },
  { tag: [tags.typeName, tags.className, tags.attributeName], color: readable('--claude') },
  { tag: [tags.function(tags.variableName), tags.definition(tags.propertyName)], color: readable('--term-blue') },
  { tag: [tags.comment, tags.meta], color: 'var(--ink-3)' },
  { tag: [tags.heading, tags.strong], fontWeight: 'bold' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: [tags.invalid, tags.deleted], color: 'var(--fail)' },
])

export const theme = [frame, syntaxHighlighting(syntax)]
