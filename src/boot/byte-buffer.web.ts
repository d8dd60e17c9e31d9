// Packages made for the browser do without `Buffer`.
