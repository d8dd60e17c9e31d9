// Empty, because packages for browsers don't need `Buffer`.
