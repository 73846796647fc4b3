/** By its name: a program whose full screen holds shells, and whose session goes on when its terminal is closed. */
export const isMultiplexer = (program: string): boolean => /^(?:tmux|screen|zellij|dtach|abduco)(?::|$)/i.test(program)
