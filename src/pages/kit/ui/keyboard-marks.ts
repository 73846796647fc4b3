/** On bars and lists: a press there does its work, and the active terminal has the keyboard again. */
export const YIELDS_KEYBOARD = { 'data-yields-keyboard': true }

/** On a view that shares the window with terminals: one that comes into view doesn't take the keyboard from it. */
export const KEEPS_KEYBOARD = { 'data-keeps-keyboard': true }
