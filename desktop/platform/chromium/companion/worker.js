// The shell calls the browser's extension interfaces from within this worker; it has nothing to do by itself.
