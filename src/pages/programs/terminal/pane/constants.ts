/** The start overlay stays longer only while an agent program has drawn nothing. */
export const START_OVERLAY_MAX_MS = 30_000
/** So many visible characters are an agent's first whole frame. */
export const AGENT_FIRST_FRAME_CHARS = 600
/** A pause after so many characters means that the agent waits for input. */
export const AGENT_QUIET_MIN_CHARS = 40
export const AGENT_QUIET_MS = 250

/** A process starts at the pane's final size if that settles in time, else at the size there is. */
export const SPAWN_SIZE_WAIT_MS = 400
/** Claude Code takes seconds to load a transcript of this size. */
export const BIG_CHAT_BYTES = 30 * 1024 * 1024

/** An endless buffer grows without bound and takes seconds to rewrap on a resize. */
export const TERM_MAX_SCROLLBACK = 50_000
/** Characters of output that a hidden pane keeps unparsed. */
export const HIDDEN_OUTPUT_MAX = 256 * 1024

/** A fit follows the last size change by so much … */
export const FIT_SETTLE_MS = 120
/** … and the first one of a continuous burst by no more than this. */
export const FIT_MAX_WAIT_MS = 500

/** A blinking cursor keeps a redraw timer running, so it rests when nobody types. */
export const CURSOR_BLINK_MS = 5000

/** Holding a press on typed input for so long picks the text up, unless the pointer strays. */
export const INPUT_DRAG_PRESS_MS = 350
export const INPUT_DRAG_SLOP_PX = 6

/** A click with a hand that shakes a little is still no drag. */
export const CLICK_SLOP_PX = 4

/**
 * A press so soon after the window got the keyboard is the one that activated it: X11 gives it the time of the click, Windows
 * that of its delivery, when the page may have the focus already. Nobody clicks so fast after Alt+Tab.
 */
export const WINDOW_ACTIVATION_MS = 100
