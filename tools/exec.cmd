@rem Elsewhere `exec` lets npm wait for the ordered end that Ctrl+C asks for; Windows needs only the command itself.
@%*
