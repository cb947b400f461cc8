// The program evaluates what it needs here: only an extension may set the zoom of a page.
