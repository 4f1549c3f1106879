// Sends each message from the parent process back to it unchanged.
process.on('message', (message) => process.send?.(message));
